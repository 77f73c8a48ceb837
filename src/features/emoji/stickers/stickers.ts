/** Stickers that combine two emoji. An external server provides the pictures. */
import { shallowRef } from "vue";
import { serverUrl, settings } from "#shared/config/settings";
import { PAIRS, type Pair } from "./stickerTable";

export interface Sticker {
  /** The other emoji. */
  emoji: string;
  imageUrl: string;
}

const MAX_STICKERS = 30;

/** Pairs by one of their emoji. The built-in pairs are few, so they are in a single list. */
const table = shallowRef<Record<string, readonly Pair[]>>(settings.emojiPairs ? {} : { "": PAIRS });
let isRequested = false;

export const hasStickers = (): boolean => !!settings.emojiPictures;

/** Loads the site's own table. It is large, so this is called only when the user chooses an emoji. */
export async function loadStickerTable(): Promise<void> {
  const address = settings.emojiPairs;
  if (!address || isRequested) return;
  isRequested = true;
  try {
    table.value = await (await fetch(address)).json();
  } catch (error) {
    console.warn(`[stickers] ${address}:`, error);
  }
}

const withoutVariant = (codePoints: string) => codePoints.replaceAll("-fe0f", "");
/** Code points in hexadecimal, without the variation selector for colour. */
export const emojiKitchenKey = (emoji: string): string =>
  withoutVariant(Array.from(emoji, (character) => character.codePointAt(0)!.toString(16)).join("-"));

export const codePointsToEmoji = (codePoints: string): string =>
  String.fromCodePoint(...codePoints.split("-").map((part) => Number.parseInt(part, 16)));

const fileName = (codePoints: string) => `u${codePoints.toLowerCase().replaceAll("-", "-u")}`;
export function emojiKitchenImageUrl(left: string, right: string, date: string): string {
  const folder = `${serverUrl(settings.emojiPictures)}/android/keyboard/emojikitchen/${date}`;
  return `${folder}/${fileName(left)}/${fileName(left)}_${fileName(right)}.png`;
}

/** One sticker for each emoji that can be combined with this one, beginning with the pairs listed under it. */
export function stickersWith(emoji: string): Sticker[] {
  const key = emojiKitchenKey(emoji);
  const isOwn = (codePoints: string) => withoutVariant(codePoints) === key;
  const partners = new Map<string, string>();
  for (const [left, right, date] of [...(table.value[key] ?? []), ...Object.values(table.value).flat()]) {
    const partner = isOwn(left) ? right : isOwn(right) && left;
    if (partner && !partners.has(partner)) partners.set(partner, emojiKitchenImageUrl(left, right, date));
    if (partners.size === MAX_STICKERS) break;
  }
  return Array.from(partners, ([partner, imageUrl]) => ({ emoji: codePointsToEmoji(partner), imageUrl }));
}
