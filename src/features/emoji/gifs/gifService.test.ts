import { expect, test, vi } from "vitest";
import { effectScope } from "vue";
import { settings } from "#shared/config/settings";
import { findGifs, toGifItem } from "./gifService";
import { useGifs } from "./useGifs";

test("uses the available renditions, and a square if the size is unknown", () => {
  const gif = { url: "small.gif" };
  expect(toGifItem({ id: 7, file: { xs: { gif }, md: null } })).toEqual({
    id: "7",
    title: "",
    previewUrl: "small.gif",
    animatedPreviewUrl: "small.gif",
    gifUrl: "",
    width: 220,
    height: 220,
  });
});

test("loads page by page, leaves out items that can't be sent, and rejects on an error status", async () => {
  Object.assign(settings, { gifService: "gifs.test", gifServiceKey: "key" });
  const md = { gif: { url: "full.gif", width: 3, height: 2 } };
  const data = [
    { id: 1, title: "Cat", file: { md } },
    { id: 2, file: { xs: md } },
  ];
  const ask = vi.spyOn(globalThis, "fetch");
  ask.mockResolvedValueOnce(Response.json({ data: { data, has_next: true } }));
  const { gifs, next } = await findGifs("cat", "3");
  expect([gifs.map(({ id }) => id), next]).toEqual([["1"], "4"]);
  expect(ask.mock.calls[0][0]).toBe("https://gifs.test/api/v1/key/gifs/search?q=cat&rating=pg-13&per_page=24&page=3");
  ask.mockResolvedValueOnce(new Response("", { status: 503, statusText: "Busy" }));
  await expect(findGifs("")).rejects.toThrow("KLIPY API error: 503 Busy");
});

test("a failed search removes earlier results, and the retry starts at the first page", async () => {
  Object.assign(settings, { gifService: "gifs.test", gifServiceKey: "key" });
  const answer = (id: string) =>
    Response.json({ data: { data: [{ id, file: { md: { gif: { url: id } } } }], has_next: true } });
  const ask = vi.spyOn(globalThis, "fetch").mockResolvedValueOnce(answer("popular"));
  const scope = effectScope();
  const { state, retry } = scope.run(useGifs)!;
  const shown = () => state.gifs.map(({ id }) => id);
  await expect.poll(shown).toEqual(["popular"]);
  ask.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  state.query = "dog";
  await expect.poll(() => state.hasFailed).toBe(true);
  expect(shown()).toEqual([]);
  ask.mockResolvedValueOnce(answer("dog"));
  await retry();
  expect(shown()).toEqual(["dog"]);
  expect(ask.mock.lastCall![0]).toContain("search?q=dog&rating=pg-13&per_page=24&page=1");
  scope.stop();
});
