/** Fills in what a reply quotes: its event names the other message by id only. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { renderMentions, replacePostLinks } from "#entities/chat/messages/index";
import { ENCRYPTED_PLACEHOLDER, type DisplayMessage, type ReplyQuote } from "#entities/chat/types";
import { fetchMessage } from "./changedMessages";
import type { ChatState } from "../state";

const QUOTE_LENGTH = 100;
const LOOKED_THROUGH = 200;
const FETCHED_AT_ONCE = 10;

type Quoted = Pick<DisplayMessage, "id" | "senderId" | "content" | "type" | "deleted">;

const isUnresolved = (quote?: ReplyQuote): quote is ReplyQuote =>
  !!quote && !quote.senderId && !quote.content && !quote.deleted;

/** A quote of undecrypted words would keep the placeholder for ever. */
const isReadable = ({ content }: { content: string }) => content !== ENCRYPTED_PLACEHOLDER;

const quoteOf = ({ id, senderId, content, type, deleted }: Quoted): ReplyQuote =>
  deleted
    ? { id, senderId: "", content: "", type, deleted }
    : { id, senderId, type, content: replacePostLinks(renderMentions(content)).slice(0, QUOTE_LENGTH) };

async function storedMessages(kit: ChatDbKit, ids: string[]): Promise<Quoted[]> {
  const rows = await kit.messages.getByEventIds(ids);
  return rows.filter(isReadable).map((row) => ({ ...row, id: row.eventId!, deleted: isDeletedMessage(row) }));
}

/** The messages with the quotes that can be told from them and from the database. */
export async function resolveQuotes(state: ChatState, messages: DisplayMessage[]): Promise<DisplayMessage[]> {
  const kit = state.chatDbKitRef.value;
  const ids = new Set(messages.flatMap(({ replyTo }) => (isUnresolved(replyTo) ? replyTo.id : [])));
  if (!ids.size) return messages;
  const known = new Map<string, Quoted>(messages.filter(isReadable).map((message) => [message.id, message]));
  const elsewhere = [...ids].filter((id) => !known.has(id));
  if (kit) for (const quoted of await storedMessages(kit, elsewhere)) known.set(quoted.id, quoted);
  return messages.map((message) => {
    const quoted = isUnresolved(message.replyTo) && known.get(message.replyTo.id);
    return quoted ? { ...message, replyTo: quoteOf(quoted) } : message;
  });
}

/** Completes the stored quotes of a room's newest messages; what was never loaded is asked of the server. */
export async function resolveReplyQuotes(state: ChatState, roomId: string): Promise<void> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return;
  const newest = await kit.messages.getMessages(
    roomId,
    LOOKED_THROUGH,
    undefined,
    kit.eventWriter.getClearedAtTs(roomId),
  );
  const replies = newest.filter(({ replyTo }) => isUnresolved(replyTo));
  const ids = [...new Set(replies.map(({ replyTo }) => replyTo!.id))];
  if (!ids.length) return;
  const stored = await storedMessages(kit, ids);
  const missing = ids.filter((id) => !stored.some((quoted) => quoted.id === id)).slice(0, FETCHED_AT_ONCE);
  const fetched = await Promise.all(missing.map((id) => fetchMessage(state, roomId, id)));
  const known = [...stored, ...fetched.filter((message) => message !== undefined).filter(isReadable)];
  const quotes = new Map(known.map((quoted) => [quoted.id, quoteOf(quoted)]));
  const patches = replies.flatMap(({ eventId, replyTo }) => {
    const quote = quotes.get(replyTo!.id);
    return eventId && quote ? { eventId, replyTo: quote } : [];
  });
  await kit.messages.patchUnresolvedReplies(patches);
}
