import type { DisplayMessage } from "#entities/chat/types";

const MAX_WIDTH = 420;
const MAX_HEIGHT = 460;
const DEFAULT_SIZE = { w: 256, h: 192 };
/** Enough for the time and a button. */
const MIN_WIDTH = 100;
const MIN_HEIGHT = 50;
const MIN_WIDTH_WITH_TEXT = 180;

/** Size of a picture or video in the conversation, which is known before it is loaded. Undefined for other messages. */
export function pictureSize(message: DisplayMessage): { width: number; ratio: number } | undefined {
  const { type, fileInfo, forwardedFrom, replyTo, reactions = {} } = message;
  if (type !== "image" && type !== "video") return undefined;
  const { w, h } = fileInfo?.w && fileInfo.h ? { w: fileInfo.w, h: fileInfo.h } : DEFAULT_SIZE;
  const scale = Math.min(MAX_WIDTH / w, MAX_HEIGHT / h, 1);
  const hasText = forwardedFrom || replyTo || fileInfo?.caption || Object.keys(reactions).length;
  const width = Math.max(Math.round(w * scale), hasText ? MIN_WIDTH_WITH_TEXT : MIN_WIDTH);
  return { width, ratio: width / Math.max(Math.round(h * scale), MIN_HEIGHT) };
}
