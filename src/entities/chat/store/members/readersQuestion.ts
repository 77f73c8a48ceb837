/** What the user is told and asked when others can read what is written in a room that was private. */
import { EVERYBODY, isSentInClear } from "#entities/chat/outbox/index";
import { getDbKit } from "../account";
import { isRoomPublic } from "./roomAccess";
import type { ChatState } from "../state";

/** `newReaders`: as the user was asked about them; others may have come since. */
export async function answerNewReaders(
  state: ChatState,
  roomId: string,
  newReaders: string,
  mayRead: boolean,
): Promise<void> {
  const { rooms, outbox } = getDbKit(state);
  if (newReaders === EVERYBODY) {
    await rooms.updateRoom(roomId, { newReaders: undefined, ...(mayRead && { isOpen: true }) });
    if (!mayRead) return await outbox.declineRoom(roomId);
  } else {
    const answers = Object.fromEntries(newReaders.split(",").map((id) => [id, mayRead]));
    const readers = { ...(await rooms.getRoom(roomId))?.readers, ...answers };
    await rooms.updateRoom(roomId, { newReaders: undefined, readers });
  }
  await outbox.retryRoom(roomId);
}

/**
 * Says in the conversation that its group has become too large to be encrypted. Where something waits to be sent, the user is
 * asked instead. In a room that is private again, the next change counts anew.
 */
export async function noticeSize(state: ChatState, roomId: string): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const room = state.service.getRoom(roomId);
  const known = state.storedRoomMap.value.get(roomId);
  if (!kit || !room || !known?.wasEncrypted || known.peer) return;
  const isPublic = isRoomPublic(state, roomId);
  const isOpen = isSentInClear(state.service, room, known);
  if (isOpen === !!known.isOpen || isPublic) return;
  await kit.db.changeMessages(async () => {
    const row = await kit.rooms.getRoom(roomId);
    if (!row || isOpen === !!row.isOpen) return;
    if (isOpen && (await kit.outbox.queue.ofRoom(roomId).count())) return;
    await kit.rooms.updateRoom(roomId, { isOpen: isOpen || undefined });
    if (isOpen) await kit.messages.addLine(roomId, { template: "system.tooLarge", senderAddr: kit.address });
  });
}
