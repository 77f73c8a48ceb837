import { expect, test, vi } from "vitest";
import type { Platform } from "../../platform";
import { Articles } from "./articles";

const upload = vi.fn(async (_picture: { base64: string }) => "https://images.example/i/1");
const app = { localization: { key: "en" }, user: { address: { value: null } }, imageUploader: { upload } };
const articles = new Articles({ app } as unknown as Platform);

async function drawn(width: number, height: number): Promise<string> {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.getContext("2d");
  return canvas.toDataURL();
}

test("pictures and videos are extracted from HTML articles without running scripts", async () => {
  const link = (length: number) => "https://a.example/".padEnd(length, "x");
  const html = `<img src="x" onerror="document.title = 'run'"><div class="medium-insert-images"><img src="${link(999)}">
    <p><img src="${link(1000)}"><img></p></div><div class="js-player" data-plyr-provider="youtube" data-plyr-embed-id="v1">
    </div><div class="js-player" data-plyr-provider="vimeo"></div>`;
  expect(articles.getImages(html)).toEqual([link(999)]);
  expect(articles.getVideos(html)).toEqual([{ type: "youtube", id: "v1" }]);
  const content = {
    a: { value: '<p>Hi</p><div class="plyrvideo" provider="youtube" eid="&quot;><i>"><video></video></div>' },
  };
  const draft = { ...articles.empty(), content: articles.lightVideo(content) };
  expect(articles.getVideos(articles.echo(draft))).toEqual([{ type: "youtube", id: '"><i>' }]);
  await new Promise((done) => setTimeout(done, 100));
  expect(document.title).not.toBe("run");
});

test("a cover is scaled and uploaded once, and a file that is no picture is rejected", async () => {
  const draft = { ...articles.empty(null, 2), cover: await drawn(4000, 3000), content: { blocks: [] } };
  await articles.uploadresources(draft);
  await articles.uploadresources(draft);
  expect([upload.mock.calls.length, draft.cover]).toEqual([1, "https://images.example/i/1"]);
  const image = new Image();
  image.src = upload.mock.calls[0][0].base64;
  await image.decode();
  expect([image.naturalWidth, image.naturalHeight]).toEqual([1440, 1080]);
  expect(image.src).toMatch(/^data:image\/jpeg/);
  await expect(articles.uploadresources({ ...draft, cover: "data:image/png;base64,AAAA" })).rejects.toThrow();
});
