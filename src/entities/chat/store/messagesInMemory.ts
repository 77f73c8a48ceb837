/**
 * The newest messages of each room in memory. The open conversation is shown from the database; these are for searching
 * all rooms at once, and stand in where no database can be opened.
 */
import { triggerRef } from "vue";
import { compareDisplayMessages } from "#entities/chat/db/index";
import type { DisplayMessage, MessageStatus } from "#entities/chat/types";
import { roomOf, setLastMessage } from "./rooms/roomIndex";
import type { ChatState } from "./state";

const MAX_PER_ROOM = 200;

export const messageInMemory = (state: ChatState, roomId: string, id: string): DisplayMessage | undefined =>
  state.messages.value.get(roomId)?.find((message) => message.id === id);

function put(state: ChatState, roomId: string, messages: DisplayMessage[]): void {
  state.messages.value.set(roomId, messages.sort(compareDisplayMessages).slice(-MAX_PER_ROOM));
  triggerRef(state.messages);
}

/** Adds messages, or replaces those of the same id; what is still being sent stays. */
export function setMessages(state: ChatState, roomId: string, messages: DisplayMessage[]): void {
  if (!messages.length) return;
  const known = state.messages.value.get(roomId) ?? [];
  const given = new Set(messages.map(({ id }) => id));
  put(state, roomId, [...known.filter(({ id }) => !given.has(id)), ...messages]);
  const newest = state.messages.value.get(roomId)!.at(-1)!;
  if (newest.timestamp >= (roomOf(state, roomId)?.lastMessage?.timestamp ?? 0)) setLastMessage(state, roomId, newest);
}

export function addMessage(state: ChatState, roomId: string, message: DisplayMessage): void {
  if (!messageInMemory(state, roomId, message.id))
    setMessages(state, roomId, [{ ...message, _key: message._key || message.id }]);
}

/** Does nothing for a message that is not in memory. */
export function changeMessage(
  state: ChatState,
  roomId: string,
  id: string,
  change: (message: DisplayMessage) => Partial<DisplayMessage> | undefined,
): void {
  const message = messageInMemory(state, roomId, id);
  const changes = message && change(message);
  if (!changes) return;
  const changed = { ...message, ...changes };
  const messages = state.messages.value.get(roomId)!;
  put(
    state,
    roomId,
    messages.map((other) => (other === message ? changed : other)),
  );
  if (roomOf(state, roomId)?.lastMessage?.id === id) setLastMessage(state, roomId, changed);
}

export function updateMessageContent(state: ChatState, roomId: string, id: string, content: string): void {
  changeMessage(state, roomId, id, () => ({ content, edited: true }));
}

export function updateMessageId(state: ChatState, roomId: string, oldId: string, id: string): void {
  changeMessage(state, roomId, oldId, () => ({ id }));
}

export function updateMessageIdAndStatus(
  state: ChatState,
  roomId: string,
  oldId: string,
  id: string,
  status: MessageStatus,
): void {
  changeMessage(state, roomId, oldId, () => ({ id, status }));
}

export function updateMessageStatus(state: ChatState, roomId: string, id: string, status: MessageStatus): void {
  changeMessage(state, roomId, id, (message) => (message.status === status ? undefined : { status }));
}

/** Marks the message and the quotes of it as deleted. */
export function removeMessage(state: ChatState, roomId: string, id: string): void {
  const removed = messageInMemory(state, roomId, id);
  if (!removed) return;
  const { _key, senderId, timestamp, status } = removed;
  const rest = { id, _key, roomId, senderId, timestamp, status, type: "text", content: "", deleted: true } as const;
  const messages = state.messages.value.get(roomId)!.map((message) => {
    const { replyTo } = message;
    if (message === removed) return rest;
    if (replyTo?.id !== id) return message;
    return { ...message, replyTo: { ...replyTo, senderId: "", content: "", deleted: true } };
  });
  put(state, roomId, messages);
  if (roomOf(state, roomId)?.lastMessage?.id === id) setLastMessage(state, roomId, rest);
}
