/*
 * Runs `parseUrl` over a table of links, each with the type and the normalized link it should
 * give. Besides variants to rewrite, the table has links that must come out unchanged, damaged or
 * insecure schemes, and texts that aren't videos.
 */
import { expect, test } from "vitest";
import { parseUrl } from "./videoLinks";

/**
 * A brighteon link needs an id of this form; `about` in its place gives no type.
 */
const uuid = "5f0c3e1a-8d2b-4c5d-9e6f-0123456789ab";

test.each([
  ["http://www.youtube.com/watch?t=5&v=abc", "youtube", "https://youtu.be/abc"],
  ["https://www.youtube.com/watch?t=5", "youtube", "https://www.youtube.com/watch?t=5"],
  ["https://www.youtube.com/shorts/abc", "youtube", "https://www.youtube.com/shorts/abc"],
  ["http//vimeo.com/123", "vimeo", "https://player.vimeo.com/video/123?portrait=0"],
  ["https://vimeo.com/123?share=copy", "vimeo", "https://player.vimeo.com/video/123?portrait=0"],
  ["https://player.vimeo.com/video/123", "vimeo", "https://player.vimeo.com/video/123"],
  ["https://www.bitchute.com/embed/abc", "bitchute", "https://bitchute.com/video/abc/"],
  ["https://bitchute.com/video/abc/?x=1", "bitchute", "https://bitchute.com/video/abc/?x=1"],
  [`https://brighteon.com/${uuid}`, "brighteon", `https://brighteon.com/embed/${uuid}`],
  ["peertube://videos.example/abc", "peertube", "peertube://videos.example/abc"],
  ["peertube://videos.example/abc/stream", "peertube", "peertube://videos.example/abc"],
  ["https://brighteon.com/about", undefined, undefined],
  ["no link", undefined, undefined],
  [null, undefined, undefined],
])("%s has the type %s and the normalized link %s", (link, type, url) => {
  // An empty object matches any result, so for texts without a video the real check is the next
  // one, where every falsy type counts as none.
  expect(parseUrl(link)).toMatchObject(type ? { type, url } : {});
  expect(parseUrl(link).type || undefined).toBe(type);
});
