import { expect, test } from "vitest";
import type { MediaCacheEntry } from "#entities/chat/db/index";
import { storageItemLabel } from "./storageItemLabel";

test.each([
  ["media", "image/jpeg", "IMAGE.JPG", "storage.kind.photo"],
  ["media", "video/mp4", "", "storage.kind.video"],
  ["voice", "audio/ogg", "memo.ogg", "storage.kind.voice"],
  ["file", "application/pdf", "report.pdf", "report.pdf"],
  [undefined, "application/zip", "file", "storage.kind.file"],
])("a cached file of category %s and type %s named %j reads %j", (category, mime, fileName, label) => {
  expect(storageItemLabel({ category, mime, fileName } as MediaCacheEntry, (key) => key)).toBe(label);
});
