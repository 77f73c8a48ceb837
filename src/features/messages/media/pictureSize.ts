import type { DisplayMessage } from "#entities/chat/types";

const MAX_WIDTH = 420;
const MAX_HEIGHT = 460;
const UNKNOWN = { w: 256, h: 192 };
/** Room for the time, and for a button. */
const MIN_WIDTH = 100;
const MIN_HEIGHT = 50;
/** Room for words. */
const MIN_WIDTH_WITH_MORE = 180;

/** The size that a picture or video takes before anything of it has come; nothing for what has no picture. */
export function pictureSize(message: DisplayMessage): { width: number; ratio: number } | undefined {
  const { type, fileInfo, forwardedFrom, replyTo, reactions = {} } = message;
  if (type !== "image" && type !== "video") return undefined;
  const { w, h } = fileInfo?.w && fileInfo.h ? { w: fileInfo.w, h: fileInfo.h } : UNKNOWN;
  const scale = Math.min(MAX_WIDTH / w, MAX_HEIGHT / h, 1);
  const hasMore = forwardedFrom || replyTo || fileInfo?.caption || Object.keys(reactions).length;
  const width = Math.max(Math.round(w * scale), hasMore ? MIN_WIDTH_WITH_MORE : MIN_WIDTH);
  return { width, ratio: width / Math.max(Math.round(h * scale), MIN_HEIGHT) };
}
