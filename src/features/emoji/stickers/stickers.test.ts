import { expect, test } from "vitest";
import { settings } from "#shared/config/settings";
import { emojiKitchenImageUrl, emojiKitchenKey, stickersWith } from "./stickers";

test("an emoji finds its partners, with or without the mark for colour", () => {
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
