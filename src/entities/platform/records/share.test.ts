import { expect, test } from "vitest";
import { Share } from "./index";
import { sampleOf } from "./testRecords";

const url = "https://news.example/a";
const video = "peertube://video.example/abc";
const noText = { message: "", caption: "" };
const offer = { tags: ["nuvot_commerce"] };

test.each<[string, string | false, object]>([
  ["with a caption and a tag only", false, { message: "", images: [] }],
  ["without any content", "message", noText],
  ["that is only a repost", false, { ...noText, tags: [], repost: "txid" }],
  ["without a language", "language", { language: "" }],
  ["without a tag", "tags", { tags: [] }],
  ["with a bare link", "url", { url, message: `${url} `, images: [] }],
  ["with a link and a picture", false, { url, message: url }],
  ["with a link and some words", false, { url, message: `${url} says what everybody should know`, images: [] }],
  ["with a video that has no title", "videocaption", { url: video, caption: "" }],
  ["with an ignored publication time", "ntime1", { settings: { t: 1 } }],
  ["of an offer", false, offer],
  ["of an offer with a link", "nuvot_commerce_tag", { ...offer, url: video }],
])("a post %s: %s", (_what, code, more) => {
  expect(sampleOf("share", more).validation()).toBe(code);
});

test.each<[string, object]>([
  ["share", { url }],
  ["video", { url: video }],
  ["audio", { url: `${video}/audio` }],
  ["article", { url: video, settings: { v: "a", version: 2 }, message: { blocks: [], version: 2 } }],
  ["share", { settings: { v: "a", version: 1 } }],
])("is sent as %s: %o", (operation, more) => {
  expect(sampleOf("share", more).typeop!()).toBe(operation);
});

test("tags are cleaned and limited; a refused list changes nothing", () => {
  const { tags } = new Share();
  expect(tags.set(Array.from({ length: 15 }, (_, i) => `Tag ${i}!`))).toBe(true);
  expect(tags.set("tag 3")).toBe(true);
  expect(tags.set("one more")).toBe(false);
  expect(tags.set(Array(16).fill("x"))).toBe(false);
  expect(tags.v).toEqual(Array.from({ length: 15 }, (_, i) => `tag_${i}`));
});
