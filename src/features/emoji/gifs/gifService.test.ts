import { expect, test, vi } from "vitest";
import { settings } from "#shared/config/settings";
import { findGifs, toGifItem } from "./gifService";

test("takes the pictures that an item has, and a square where it tells no size", () => {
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

test("asks page by page, leaves out what can't be sent, and tells a refusal", async () => {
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
