import type { DisplayMessage, ReplyQuote } from "#entities/chat/types";
import { renderMentions, replacePostLinks } from "./text";

const LENGTH = 100;

export type Quoted = Pick<DisplayMessage, "id" | "senderId" | "content" | "type" | "deleted" | "fileInfo">;

/** Of a picture or a recording the caption: nobody has chosen the name of its file. */
export const textOf = ({ content, type, fileInfo }: Pick<DisplayMessage, "content" | "type" | "fileInfo">): string =>
  fileInfo && type !== "file" ? (fileInfo.caption ?? "") : content;

/** What changes in a message when it says something else. */
export const textUpdate = <F extends object>(content: string, { type, fileInfo }: { type: string; fileInfo?: F }) => ({
  content,
  fileInfo: fileInfo && type === "image" ? { ...fileInfo, caption: content } : fileInfo,
});

/** What a reply keeps of the message that it answers: as much as is shown of it. */
export function quoteOf(message: Quoted): ReplyQuote {
  const { id, senderId, type, deleted } = message;
  if (deleted) return { id, senderId: "", content: "", type, deleted };
  const letters = [...replacePostLinks(renderMentions(textOf(message)))];
  return { id, senderId, type, content: letters.slice(0, LENGTH).join("") };
}
