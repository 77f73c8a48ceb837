/**
 * What is being forwarded. First the user says into which room; then it waits in that room's composer, also while others are
 * open, until it is sent or given up.
 */
import { messageTypeFromMime } from "#entities/chat/messages/index";
import type { DisplayMessage, Forwardable } from "#entities/chat/types";
import type { ChatState } from "../state";

export interface Forwarding {
  messages: readonly Forwardable[];
  /** Whether it says whose words they are. */
  withSender: boolean;
  /** Another application shared it. */
  isShared?: boolean;
  /** Its files are being fetched, which can take long. */
  isSending?: boolean;
}

export function startForwarding(state: ChatState, messages: readonly DisplayMessage[]): void {
  if (messages.length) state.conversation.pendingForwarding.value = { messages: [...messages], withSender: true };
}

/** Something that another application shared. */
export interface SharedContent {
  text?: string;
  fileName?: string;
  fileUri?: string;
  mimeType?: string;
}

export function forwardSharedContent(state: ChatState, { text, fileName, fileUri, mimeType }: SharedContent): void {
  const file = fileUri && mimeType ? { url: fileUri, name: fileName || "shared_file", type: mimeType, size: 0 } : null;
  const fileType = messageTypeFromMime(file?.type);
  const type = !file ? "text" : fileType === "audio" ? "file" : fileType;
  const message = { senderId: "", content: text || fileName || "", type, ...(file && { fileInfo: file }) };
  state.conversation.pendingForwarding.value = { messages: [message], withSender: false, isShared: true };
}

/** A post of the social network. */
export function forwardPost(state: ChatState, content: string, senderName: string): void {
  const message = { senderId: "", forwardedFrom: { senderId: "", senderName }, content, type: "text" } as const;
  state.conversation.pendingForwarding.value = { messages: [message], withSender: false };
}

/** What waits in a room's composer from now on, if anything. With `before`, only while that is still there. */
export function setForwarding(state: ChatState, roomId: string, forwarding?: Forwarding, before?: Forwarding): void {
  if (before && state.conversation.forwardingByRoom.value.get(roomId) !== before) return;
  const forwardingByRoom = new Map(state.conversation.forwardingByRoom.value);
  if (forwarding) forwardingByRoom.set(roomId, forwarding);
  else forwardingByRoom.delete(roomId);
  state.conversation.forwardingByRoom.value = forwardingByRoom;
}
