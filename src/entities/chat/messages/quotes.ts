import type { DisplayMessage, ReplyQuote } from "#entities/chat/types";
import { renderMentions, replacePostLinks } from "./text";

const LENGTH = 100;

export type Quoted = Pick<DisplayMessage, "id" | "senderId" | "content" | "type" | "deleted">;

/** What a reply keeps of the message that it answers: as much as is shown of it. */
export function quoteOf({ id, senderId, content, type, deleted }: Quoted): ReplyQuote {
  if (deleted) return { id, senderId: "", content: "", type, deleted };
  const letters = [...replacePostLinks(renderMentions(content))];
  return { id, senderId, type, content: letters.slice(0, LENGTH).join("") };
}
