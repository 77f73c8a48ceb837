import type { DisplayMessage } from "#entities/chat/types";

const MAX_WIDTH = 420;
const MAX_HEIGHT = 460;
const UNKNOWN = { w: 256, h: 192 };

/** The size that a picture or video takes before anything of it has come; nothing for what has no picture. */
export function pictureSize({ type, fileInfo }: DisplayMessage): { width: number; ratio: number } | undefined {
  if (type !== "image" && type !== "video") return undefined;
  const { w, h } = fileInfo?.w && fileInfo.h ? { w: fileInfo.w, h: fileInfo.h } : UNKNOWN;
  return { width: Math.round(Math.min(w, MAX_WIDTH, (MAX_HEIGHT * w) / h)), ratio: w / h };
}
