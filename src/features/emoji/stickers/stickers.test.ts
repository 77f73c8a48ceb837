import { expect, test, vi } from "vitest";
import { settings } from "#shared/config/settings";
import { emojiKitchenImageUrl, emojiKitchenKey, loadStickerTable, stickersWith } from "./stickers";

test("finds stickers with and without the variation selector", () => {
  settings.emojiPictures = "pictures.test";
  expect(emojiKitchenKey("❤️")).toBe("2764");
  expect(stickersWith("❤")).toEqual(stickersWith("❤️"));
  expect(stickersWith("☕")[0]).toEqual({
    emoji: "😀",
    imageUrl: "https://pictures.test/android/keyboard/emojikitchen/20201001/u1f600/u1f600_u2615.png",
  });
  expect(emojiKitchenImageUrl("1f600", "2665-fe0f", "20201001")).toMatch(/\/u1f600_u2665-ufe0f\.png$/);
  expect(stickersWith("🚩")).toEqual([]);
});

test("the site's own table is used, with the pairs listed under the emoji first and each partner once", async () => {
  settings.emojiPairs = "pairs.json";
  const table = {
    "1f525": [["2615", "1f525", "20201001"]],
    "2615": [
      ["1fa84", "2615", "20210521"],
      ["1f600", "2615", "20201001"],
      ["1f600", "2615", "20230301"],
    ],
  };
  vi.stubGlobal("fetch", async (address: string) => address === "pairs.json" && Response.json(table));
  await loadStickerTable();
  const found = stickersWith("☕").map(({ emoji, imageUrl }) => emoji + imageUrl.match(/\d{8}/)![0]);
  expect(found).toEqual(["🪄20210521", "😀20201001", "🔥20201001"]);
});
