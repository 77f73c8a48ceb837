import type { MediaCacheEntry } from "#entities/chat/db/index";
import type { TextKey } from "#shared/i18n/index";

/** File names that cameras and programs generate. */
const GENERIC_NAME =
  /^(image(\.(png|jpe?g|webp|gif))?|video(\.(mp4|webm|mov))?|audio(\.(webm|ogg|mp3|wav))?|file|untitled)$/i;

const KINDS: Record<MediaCacheEntry["category"], Record<string, TextKey | undefined> & { other: TextKey }> = {
  voice: { other: "storage.kind.voice" },
  media: { image: "storage.kind.photo", video: "storage.kind.video", other: "storage.kind.media" },
  file: {
    image: "storage.kind.photo",
    video: "storage.kind.video",
    audio: "storage.kind.audio",
    other: "storage.kind.file",
  },
};

/** The name of a cached file, or its kind if the name says nothing. */
export function storageItemLabel({ category = "file", fileName, mime }: MediaCacheEntry, t: (key: TextKey) => string) {
  if (fileName && category !== "voice" && !GENERIC_NAME.test(fileName)) return fileName;
  const kinds = KINDS[category];
  const kind = mime.split("/", 1)[0].toLowerCase(); // from the sender, so it may be wrong
  return t((Object.hasOwn(kinds, kind) && kinds[kind]) || kinds.other);
}
