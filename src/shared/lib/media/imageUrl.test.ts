import { expect, test } from "vitest";
import { settings } from "#shared/config/settings";
import { archivedVideoServers, isOnAllowedHost, normalizeImageUrl } from "./imageUrl";

settings.pictureService = "boats.example";
archivedVideoServers.push("videos9.example");

test.each([
  [undefined, ""],
  ["face.jpg", "https://merelin.example/images/face.jpg"],
  ["data:image/png;base64,AAAA", "data:image/png;base64,AAAA"],
  ["https://http://old.example/a.png", "http://old.example/a.png"],
  ["https://videos9.example/a.jpg", "https://video-archive.halvora.example/a.jpg"],
  ["https://images.merelin.example:8092/i/1.jpg", "https://images.halvora.example:8092/i/1.jpg"],
])("the picture %s is loaded from %j", (url, address) => {
  expect(normalizeImageUrl(url)).toBe(address);
});

test.each([
  ["https://images.merelin.example/a.png", true],
  ["https://boats.example/a.png", true],
  ["boat.jpg", true],
  ["//evil.example/x.png", true], // becomes a path on the site's own host
  ["https://merelin.example.evil.example/a.png", false],
  ["https://evilmerelin.example/a.png", false],
  ["https://evil.example/merelin.example/a.png", false],
  ["https://merelin.example@evil.example/a.png", false],
  ["http://", false],
])("whether %s is loaded automatically: %s", (url, isKnown) => {
  expect(isOnAllowedHost(url)).toBe(isKnown);
});
