/** Adds the quoted texts to replies, whose events have only the id of the quoted message. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { quoteOf, type Quoted } from "#entities/chat/messages/index";
import { ENCRYPTED_PLACEHOLDER, type DisplayMessage, type LocalMessage, type ReplyQuote } from "#entities/chat/types";
import { fetchMessage } from "./changedMessages";
import type { ChatState } from "../state";

const MAX_CONCURRENT = 10;

const isUnresolved = (quote?: ReplyQuote): quote is ReplyQuote =>
  !!quote && !quote.senderId && !quote.content && !quote.deleted;

/** A quote of an undecrypted message would keep its placeholder for ever. */
const isReadable = ({ content }: { content: string }) => content !== ENCRYPTED_PLACEHOLDER;

async function storedMessages(kit: ChatDbKit, roomId: string, ids: string[]): Promise<Quoted[]> {
  const rows = await kit.messages.getByEventIds(roomId, ids);
  return rows.filter(isReadable).map((row) => ({ ...row, id: row.eventId!, deleted: isDeletedMessage(row) }));
}

/** Adds quotes that are found among the messages, which have to be of one room, or in the database. */
export async function addKnownQuotes(state: ChatState, messages: DisplayMessage[]): Promise<DisplayMessage[]> {
  const kit = state.chatDbKitRef.value;
  const ids = new Set(messages.flatMap(({ replyTo }) => (isUnresolved(replyTo) ? replyTo.id : [])));
  if (!ids.size) return messages;
  const known = new Map<string, Quoted>(messages.filter(isReadable).map((message) => [message.id, message]));
  const otherIds = [...ids].filter((id) => !known.has(id));
  if (kit) for (const quoted of await storedMessages(kit, messages[0].roomId, otherIds)) known.set(quoted.id, quoted);
  return messages.map((message) => {
    const quoted = isUnresolved(message.replyTo) && known.get(message.replyTo.id);
    return quoted ? { ...message, replyTo: quoteOf(quoted) } : message;
  });
}

/** Adds quotes to stored messages, and loads quoted ones from the server. `requested` has their ids, so that each is loaded once. */
export async function resolveReplyQuotes(
  state: ChatState,
  messages: LocalMessage[],
  requested: Set<string>,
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
  const missing = ids.filter((id) => !requested.has(id) && !stored.some((quoted) => quoted.id === id));
  for (const id of missing) requested.add(id);
  for (let start = 0; start < missing.length; start += MAX_CONCURRENT) {
    const wanted = missing.slice(start, start + MAX_CONCURRENT);
    const fetched = await Promise.all(wanted.map((id) => fetchMessage(state, roomId, id)));
    await patch(fetched.filter((message) => message !== undefined));
  }
}
