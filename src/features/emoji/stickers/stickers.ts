/** Pictures that join two emoji. An outside server has them, so they are asked for only on request. */
import { serverUrl, settings } from "#shared/config/settings";
import { PAIRS } from "./stickerTable";

export interface Sticker {
  /** The other emoji. */
  emoji: string;
  imageUrl: string;
}

const MOST = 30;

export const hasStickers = (): boolean => !!settings.emojiPictures;

const withoutVariant = (codePoints: string) => codePoints.replaceAll("-fe0f", "");
/** Code points in hexadecimal, without the mark that asks for a coloured picture. */
export const emojiKitchenKey = (emoji: string): string =>
  withoutVariant(Array.from(emoji, (character) => character.codePointAt(0)!.toString(16)).join("-"));

export const codePointsToEmoji = (codePoints: string): string =>
  String.fromCodePoint(...codePoints.split("-").map((part) => Number.parseInt(part, 16)));

const fileName = (codePoints: string) => `u${codePoints.toLowerCase().replaceAll("-", "-u")}`;
export function emojiKitchenImageUrl(left: string, right: string, date: string): string {
  const folder = `${serverUrl(settings.emojiPictures)}/android/keyboard/emojikitchen/${date}`;
  return `${folder}/${fileName(left)}/${fileName(left)}_${fileName(right)}.png`;
}

/** All pictures with this emoji. */
export function stickersWith(emoji: string): Sticker[] {
  const key = emojiKitchenKey(emoji);
  return PAIRS.filter(([left, right]) => [left, right].some((one) => withoutVariant(one) === key))
    .slice(0, MOST)
    .map(([left, right, date]) => ({
      emoji: codePointsToEmoji(withoutVariant(left) === key ? right : left),
      imageUrl: emojiKitchenImageUrl(left, right, date),
    }));
}
