/** Pictures that join two emoji. An outside server has them. */
import { shallowRef } from "vue";
import { serverUrl, settings } from "#shared/config/settings";
import { PAIRS, type Pair } from "./stickerTable";

export interface Sticker {
  /** The other emoji. */
  emoji: string;
  imageUrl: string;
}

const MOST = 30;

/** Pairs by the emoji that they are listed under. */
const table = shallowRef<Record<string, readonly Pair[]>>(settings.emojiPairs ? {} : { "": PAIRS });
let isAsked = false;

export const hasStickers = (): boolean => !!settings.emojiPictures;

/** The published table, where the site has it. It is large, so it comes with the first emoji that somebody chooses. */
export async function loadStickerTable(): Promise<void> {
  const address = settings.emojiPairs;
  if (!address || isAsked) return;
  isAsked = true;
  try {
    table.value = await (await fetch(address)).json();
  } catch (error) {
    console.warn(`[stickers] ${address}:`, error);
  }
}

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

/** The pictures with this emoji, one for each partner: those listed under it first. */
export function stickersWith(emoji: string): Sticker[] {
  const key = emojiKitchenKey(emoji);
  const isOwn = (codePoints: string) => withoutVariant(codePoints) === key;
  const partners = new Map<string, string>();
  for (const [left, right, date] of [...(table.value[key] ?? []), ...Object.values(table.value).flat()]) {
    const partner = isOwn(left) ? right : isOwn(right) && left;
    if (partner && !partners.has(partner)) partners.set(partner, emojiKitchenImageUrl(left, right, date));
    if (partners.size === MOST) break;
  }
  return Array.from(partners, ([partner, imageUrl]) => ({ emoji: codePointsToEmoji(partner), imageUrl }));
}
