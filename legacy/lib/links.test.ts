import { afterEach, expect, test, vi } from "vitest";
import * as lib from "./index";

const { checkIfAllowedImage, parseVideo, trimHtml, videoImage } = lib;

const hash = "0".repeat(32);

test.each<[boolean, string]>([
  [true, "data:image/png;base64,AAAA"],
  [true, "https://cdn.merelin.example/a.png"],
  [true, `https://video.example/images/${hash}/${hash}-original.jpg`],
  [false, ""],
  [false, "https://evil.example/a.png?merelin.example"],
  [false, "https://merelin.example.evil.example/a.png"],
])("checkIfAllowedImage returns %s for %s", (isAllowed, address) => {
  expect(checkIfAllowedImage(address)).toBe(isAllowed);
});

const uuid = "01234567-89ab-4def-8123-456789abcdef";

test.each<[string, object]>([
  ["peertube://video.example/abc/audio", { type: "peertube", id: "abc/audio", host_name: "video.example" }],
  ["peertube://video.example/abc/stream", { type: "peertube", id: "abc", subType: "peertubeStream" }],
  ["https://www.youtube.com/watch?v=abc", { type: "youtube", id: "abc", url: "https://youtu.be/abc" }],
  ["https://youtube.com/shorts/abc", { type: "youtube", id: "abc" }],
  ["https://youtube.com/embed/abc", { type: "youtube", id: null }],
  ["https://notyoutube.com/watch?v=abc", { type: null }],
  ["https://player.vimeo.com/video/12", { type: "vimeo", id: "12" }],
  ["https://vimeo.com/about", { type: null, id: null }],
  [`https://www.brighteon.com/${uuid}`, { type: "brighteon", id: uuid }],
  ["https://gate.example/ipfs/Qm1?type=video", { type: "ipfs", id: "Qm1" }],
])("parseVideo recognizes %s", (link, expected) => {
  expect(parseVideo(link)).toMatchObject(expected);
});

test.each(["", "no link", "PeerTube//x", "https://brighteon.com/1", "https://gate.example/ipfs/Qm1"])(
  "no video in %s",
  (link) => expect([parseVideo(link), videoImage(link)]).toEqual([{}, undefined]),
);

test.each<[string, number, string, number?]>([
  ["<b>bold</b> text", 2, "<b>bo...</b>"],
  ["a<br/>b<hr/>c", 2, "a<br/>b..."],
  ["<b><i>xy", 1, "<b><i>x...</b></i>"],
  ["<b>abc</b>", 4, "<b>abc</b>"],
  ["one\ntwo\nthree", 100, "one\n...", 1],
  ["a👋b", 2, "a..."],
])("%s is cut after %i characters", (html, length, expected, rows) => {
  expect(trimHtml(html, length, rows)).toBe(expected);
});

afterEach(() => void vi.unstubAllGlobals());

test.each<[link: string, shown: string, target: string, stored: string]>([
  [
    "merelin://post?s=AbC",
    "https://merelin.example/post?s=AbC",
    "http://here.example:8080/post?s=AbC",
    "merelin://post?s=AbC",
  ],
  ["https://www.MERELIN.example/Ann?a=B#c", "", "http://here.example:8080/Ann?a=B#c", "merelin://Ann?a=B#c"],
  ["http://here.example:8080/Ann", "", "", "merelin://Ann"],
  ["https://merelin.example/", "", "http://here.example:8080/", ""],
  ["https://merelin.example/docs/A", "", "", ""],
  ["https://merelin.example.evil.example/A", "", "", ""],
  ["https://merelin.example@evil.example/A", "", "", ""],
  ["https://evil.example/?merelin://post", "", "", ""],
  ["no Link", "", "", ""],
])("links to the site are recognized and keep their letter case: %s", (link, shown, target, stored) => {
  vi.stubGlobal("location", { host: "here.example:8080", protocol: "http:" });
  expect(lib.thislink(link)).toBe(!!(shown || target || stored));
  expect(lib.formatInternalLink(link)).toBe(shown || link);
  expect(lib.formatInternalLinkHref(link)).toBe(target || link);
  expect(lib.formatInternalLinkReverse(link)).toBe(stored || link);
  vi.stubGlobal("cordova", {});
  expect(lib.formatInternalLinkHref(link)).toBe(link);
});

test("links contain the site's path exactly once if it isn't the root", () => {
  vi.stubGlobal("location", { host: "merelin.example", protocol: "https:" });
  vi.stubGlobal("halvorapublicpath", "/client/");
  for (const link of ["merelin://Ann", "https://merelin.example/Ann", "https://merelin.example/client/Ann"])
    expect(lib.formatInternalLinkHref(link)).toBe("https://merelin.example/client/Ann");
});
