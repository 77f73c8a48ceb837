/** Fills in what a reply quotes: its event names the other message by id only. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { quoteOf, type Quoted } from "#entities/chat/messages/index";
import { ENCRYPTED_PLACEHOLDER, type DisplayMessage, type LocalMessage, type ReplyQuote } from "#entities/chat/types";
import { fetchMessage } from "./changedMessages";
import type { ChatState } from "../state";

const FETCHED_AT_ONCE = 10;

const isUnresolved = (quote?: ReplyQuote): quote is ReplyQuote =>
  !!quote && !quote.senderId && !quote.content && !quote.deleted;

/** A quote of undecrypted words would keep the placeholder for ever. */
const isReadable = ({ content }: { content: string }) => content !== ENCRYPTED_PLACEHOLDER;

async function storedMessages(kit: ChatDbKit, roomId: string, ids: string[]): Promise<Quoted[]> {
  const rows = await kit.messages.getByEventIds(roomId, ids);
  return rows.filter(isReadable).map((row) => ({ ...row, id: row.eventId!, deleted: isDeletedMessage(row) }));
}

/** The messages, all of one room, with the quotes that can be told from them and from the database. */
export async function resolveQuotes(state: ChatState, messages: DisplayMessage[]): Promise<DisplayMessage[]> {
  const kit = state.chatDbKitRef.value;
  const ids = new Set(messages.flatMap(({ replyTo }) => (isUnresolved(replyTo) ? replyTo.id : [])));
  if (!ids.size) return messages;
  const known = new Map<string, Quoted>(messages.filter(isReadable).map((message) => [message.id, message]));
  const elsewhere = [...ids].filter((id) => !known.has(id));
  if (kit) for (const quoted of await storedMessages(kit, messages[0].roomId, elsewhere)) known.set(quoted.id, quoted);
  return messages.map((message) => {
    const quoted = isUnresolved(message.replyTo) && known.get(message.replyTo.id);
    return quoted ? { ...message, replyTo: quoteOf(quoted) } : message;
  });
}

/** Completes the stored quotes of messages; what was never loaded is asked of the server, each but once: `asked` says which. */
export async function resolveReplyQuotes(
  state: ChatState,
  messages: LocalMessage[],
  asked: Set<string>,
): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const replies = messages.filter(({ replyTo }) => isUnresolved(replyTo));
  if (!kit || !replies.length) return;
  const { roomId } = replies[0];
  const patch = (known: Quoted[]) => {
    const quotes = new Map(known.filter(isReadable).map((quoted) => [quoted.id, quoteOf(quoted)]));
    const patches = replies.flatMap(({ eventId, replyTo }) => {
      const quote = quotes.get(replyTo!.id);
      return eventId && quote ? [{ eventId, replyTo: quote }] : [];
    });
    return kit.messages.patchUnresolvedReplies(patches);
  };
  const ids = [...new Set(replies.map(({ replyTo }) => replyTo!.id))];
  const stored = await storedMessages(kit, roomId, ids);
  await patch(stored);
  const missing = ids.filter((id) => !asked.has(id) && !stored.some((quoted) => quoted.id === id));
  for (const id of missing) asked.add(id);
  for (let start = 0; start < missing.length; start += FETCHED_AT_ONCE) {
    const wanted = missing.slice(start, start + FETCHED_AT_ONCE);
    const fetched = await Promise.all(wanted.map((id) => fetchMessage(state, roomId, id)));
    await patch(fetched.filter((message) => message !== undefined));
  }
}
