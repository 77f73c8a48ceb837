/** Decides which messages and invitations the user is notified of. Phones get their notifications by push instead. */
import type { Room } from "matrix-js-sdk";
import { looksLikeHashName } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import { translate } from "#shared/i18n/index";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { isNative } from "#shared/native/platform";
import { isBlocked } from "../members/blockedPeople";
import { inviterOf } from "../members/joiningRooms";
import { awaitDisplayName } from "../people/displayNames";
import { receiptTimeOf } from "../reading/readMarker";
import { roomOf } from "../rooms/roomMirror";
import { formatPreview } from "../rooms/roomPreview";
import type { ChatState } from "../state";
import { isAnyTabFocused } from "./focusedTab";
import { notifyNewMessage } from "./notifyNewMessage";

/** Whether the user sees new messages of the room arrive, in the conversation or in the list of chats. */
export function isRoomInView({ activeRoomId }: ChatState, roomId: string): boolean {
  const { document } = globalThis;
  return document?.visibilityState === "visible" && (roomId === activeRoomId.value || document.hasFocus());
}

interface Announcement {
  roomId: string;
  /** The sender's name is the title if none is given. */
  senderId: string;
  body: string;
  title?: string;
  message?: DisplayMessage;
}

async function notify(state: ChatState, { roomId, senderId, body, title, message }: Announcement): Promise<void> {
  if (isNative || state.rooms.mutedRoomIds.value.has(roomId) || (await isAnyTabFocused(state))) return;
  const shownTitle = title || (await awaitDisplayName(state, senderId));
  const room = state.service.getRoom(roomId);
  if (message && room && message.timestamp <= receiptTimeOf(state, room)) return; // read on another device by now
  const fallbackTitle = translate("titleBar.appName");
  notifyNewMessage({ roomId, title: shownTitle, body, fallbackTitle, eventId: message?.id });
}

export function notifyOfMessage(state: ChatState, message: DisplayMessage): Promise<void> {
  const { roomId, senderId } = message;
  const room = roomOf(state, roomId);
  const title = room?.isGroup && !looksLikeHashName(room.name) ? room.name : "";
  const preview = formatPreview(state, message, { isGroup: false }, translate);
  return notify(state, { roomId, senderId, body: preview || translate("notifications.newMessage"), title, message });
}

export async function notifyOfInvitation(state: ChatState, { roomId }: Room): Promise<void> {
  await yieldToEventLoop(); // until the client knows who has sent it
  const inviter = inviterOf(state, roomId);
  if (!inviter || isBlocked(state, inviter)) return;
  await notify(state, { roomId, senderId: inviter, body: translate("contactList.inviteToChat") });
}
