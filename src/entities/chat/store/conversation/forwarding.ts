/** What is being forwarded, kept for each room while the user moves between rooms. */
import { messageTypeFromMime } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import { getDisplayName } from "../people/displayNames";
import type { ChatState, ForwardRecord } from "../state";

function start(state: ChatState, record: ForwardRecord): void {
  state.forwardPickerRequested.value = true;
  state.forwardingMessage.value = record;
}

export function initForward(state: ChatState, message: DisplayMessage): void {
  const { id, roomId, content, type, fileInfo, forwardedFrom, timestamp } = message;
  const senderId = forwardedFrom?.senderId ?? message.senderId;
  const senderName = forwardedFrom?.senderName ?? getDisplayName(state, senderId);
  const origin = { senderId, senderName, forwardedFrom, sourceTimestamp: timestamp };
  start(state, { id, roomId, content, type, fileInfo, ...origin, withSenderInfo: true });
}

export function initBulkForward(state: ChatState, messages: DisplayMessage[]): void {
  if (!messages.length) return;
  state.forwardingMessages.value = [...messages];
  state.forwardPickerRequested.value = true;
}

/** Something that another application shared. */
export interface SharedContent {
  text?: string;
  fileName?: string;
  fileUri?: string;
  mimeType?: string;
}

export function initExternalShare(state: ChatState, { text, fileName, fileUri, mimeType }: SharedContent): void {
  const file = fileUri && mimeType ? { url: fileUri, name: fileName || "shared_file", type: mimeType, size: 0 } : null;
  const type = messageTypeFromMime(file?.type);
  start(state, {
    id: `__external_share_${Date.now()}`,
    roomId: "__external_share__",
    senderId: "",
    content: text || fileName || "",
    type: !file ? "text" : type === "audio" ? "file" : type,
    ...(file && { fileInfo: file }),
    withSenderInfo: false,
    isExternalShare: true,
  });
}

/** A post of the social network. */
export function initPostForward(state: ChatState, content: string, senderName: string): void {
  const id = `__post_share_${Date.now()}`;
  start(state, {
    id,
    roomId: "__post_share__",
    senderId: "",
    senderName,
    content,
    type: "text",
    withSenderInfo: false,
  });
}

export function cancelForward(state: ChatState): void {
  if (state.activeRoomId.value) state.forwardDrafts.delete(state.activeRoomId.value);
  state.forwardingMessage.value = null;
  state.forwardingMessages.value = [];
}

export function cancelBulkForward(state: ChatState, roomId = state.activeRoomId.value): void {
  if (roomId) state.bulkForwardDrafts.delete(roomId);
  state.forwardingMessages.value = [];
  state.bulkForwardWithSenderInfo.value = true;
}

export function saveForwardDraft(state: ChatState, roomId: string): void {
  const record = state.forwardingMessage.value;
  if (record) state.forwardDrafts.set(roomId, record);
  else state.forwardDrafts.delete(roomId);
}

export function restoreForwardDraft(state: ChatState, roomId: string): void {
  const draft = state.forwardDrafts.get(roomId);
  state.forwardingMessage.value = draft ? { ...draft } : null;
}

export function saveBulkForwardDraft(state: ChatState, roomId: string): void {
  const messages = state.forwardingMessages.value;
  if (messages.length) state.bulkForwardDrafts.set(roomId, messages);
  else state.bulkForwardDrafts.delete(roomId);
}

export function restoreBulkForwardDraft(state: ChatState, roomId: string): void {
  state.forwardingMessages.value = [...(state.bulkForwardDrafts.get(roomId) ?? [])];
}
