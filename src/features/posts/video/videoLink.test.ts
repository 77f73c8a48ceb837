import { expect, test } from "vitest";
import { pickPeerTubeFile } from "./peerTube";
import { parseVideoUrl } from "./videoLink";

const YOUTUBE = "https://www.youtube.com/embed/a_b-c1D2e3F";

test.each([
  ["https://www.youtube.com/watch?v=a_b-c1D2e3F&t=30", YOUTUBE],
  ["youtube.com/shorts/a_b-c1D2e3F", YOUTUBE],
  ["See this: https://youtu.be/a_b-c1D2e3F?si=x", YOUTUBE],
  ["peertube://youtube.com/embed/a_b-c1D2e3F", YOUTUBE],
  ["https://vimeo.com/123456", "https://player.vimeo.com/video/123456"],
  ["peertube://tube.example/0a1b-2c/audio", "https://tube.example/videos/embed/0a1b-2c"],
  ["https://youtu.be/a_b-c1D2e3", undefined],
  ["https://notyoutube.com/watch?v=a_b-c1D2e3F", undefined],
  ["https://evil.example/youtube.com/watch?v=a_b-c1D2e3F", undefined],
  ["peertube://a?b/0a1b", undefined],
  ["peertube://tube.example/0A1B", undefined],
  ["", undefined],
])("the player of %s is %s", (text, player) => {
  expect(parseVideoUrl(text)?.embedUrl).toBe(player);
});

test.each([
  [[480, 1080], 480],
  [[1080, 360], 1080],
  [[undefined, 2160], undefined],
])("from the resolutions %j a phone selects %s", (resolutions, chosen) => {
  const files = resolutions.map((id) => ({ fileUrl: `https://tube.example/${id}`, resolution: { id } }));
  expect(pickPeerTubeFile([{ fileUrl: "" }, ...files])).toBe(`https://tube.example/${chosen}`);
});
