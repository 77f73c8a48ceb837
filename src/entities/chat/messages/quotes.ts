import type { DisplayMessage, ReplyQuote } from "#entities/chat/types";
import { renderMentions, replacePostLinks } from "./text";

const MAX_LENGTH = 100;

export type Quoted = Pick<DisplayMessage, "id" | "senderId" | "content" | "type" | "deleted" | "fileInfo">;

/** The text of a message. For pictures and recordings that is the caption, since the file name is not chosen by the sender. */
export const textOf = ({ content, type, fileInfo }: Pick<DisplayMessage, "content" | "type" | "fileInfo">): string =>
  fileInfo && type !== "file" ? (fileInfo.caption ?? "") : content;

/** The fields of a message that change with its text. */
export const textUpdate = <F extends object>(content: string, { type, fileInfo }: { type: string; fileInfo?: F }) => ({
  content,
  fileInfo: fileInfo && type === "image" ? { ...fileInfo, caption: content } : fileInfo,
});

/** The quote that a reply stores. Its text is cut to the length that is shown. */
export function quoteOf(message: Quoted): ReplyQuote {
  const { id, senderId, type, deleted } = message;
  if (deleted) return { id, senderId: "", content: "", type, deleted };
  const letters = [...replacePostLinks(renderMentions(textOf(message)))];
  return { id, senderId, type, content: letters.slice(0, MAX_LENGTH).join("") };
}
