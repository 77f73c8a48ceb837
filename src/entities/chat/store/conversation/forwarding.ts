/**
 * Messages to forward. Once the user has chosen a room, the messages wait in its composer, even if another room is opened, until
 * the user sends them or cancels.
 */
import { messageTypeFromMime } from "#entities/chat/messages/index";
import type { DisplayMessage, Forwardable, MessageType } from "#entities/chat/types";
import type { ChatState } from "../state";

export interface Forwarding {
  messages: readonly Forwardable[];
  /** Whether to name the authors of the messages. */
  withSender: boolean;
  /** The content comes from another application. */
  isShared?: boolean;
  /** Its files are being downloaded, to be sent again. */
  isSending?: boolean;
}

export function startForwarding(state: ChatState, messages: readonly DisplayMessage[]): void {
  if (messages.length) state.conversation.pendingForwarding.value = { messages: [...messages], withSender: true };
}

/** Content that another application shares with this one. */
export interface SharedContent {
  text?: string;
  fileName?: string;
  fileUri?: string;
  mimeType?: string;
}

export function forwardSharedContent(state: ChatState, { text, fileName, fileUri, mimeType }: SharedContent): void {
  const file = fileUri && mimeType ? { url: fileUri, name: fileName || "shared_file", type: mimeType, size: 0 } : null;
  let type: MessageType = file ? messageTypeFromMime(file.type) : "text";
  if (type === "audio") type = "file"; // music, not a voice message
  const message = { senderId: "", content: text || fileName || "", type, ...(file && { fileInfo: file }) };
  state.conversation.pendingForwarding.value = { messages: [message], withSender: false, isShared: true };
}

/** A post of the social network. */
export function forwardPost(state: ChatState, content: string, senderName: string): void {
  const message = { senderId: "", forwardedFrom: { senderId: "", senderName }, content, type: "text" } as const;
  state.conversation.pendingForwarding.value = { messages: [message], withSender: false };
}

/** Replaces what waits in the composer of a room, or removes it. With `expected`, only if that is still there. */
export function setForwarding(state: ChatState, roomId: string, forwarding?: Forwarding, expected?: Forwarding): void {
  if (expected && state.conversation.forwardingByRoom.value.get(roomId) !== expected) return;
  const updated = new Map(state.conversation.forwardingByRoom.value);
  if (forwarding) updated.set(roomId, forwarding);
  else updated.delete(roomId);
  state.conversation.forwardingByRoom.value = updated;
}
