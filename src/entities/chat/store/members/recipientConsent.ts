/** What the user is asked when others might read what is written than those for whom it is meant. */
import { EVERYBODY, isSentUnencrypted } from "#entities/chat/outbox/index";
import type { LocalRoom } from "#entities/chat/types";
import { getDbKit } from "../account";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { isRoomPublic } from "./roomAccess";

/** Half as many people as make texts go out in clear. */
const SMALL_GROUP = 25;

/** `newReaders`: as the user was asked about them; others may have come since. */
export async function setRecipientConsent(
  state: ChatState,
  roomId: string,
  newReaders: string,
  mayRead: boolean,
): Promise<void> {
  const { rooms, outbox } = getDbKit(state);
  if (newReaders === EVERYBODY) {
    const yes: Partial<LocalRoom> = { isOpen: true, ...(!isRoomPublic(state, roomId) && { isOpenWhenLarge: true }) };
    await rooms.updateRoom(roomId, { newReaders: undefined, ...(mayRead && yes) });
    if (!mayRead) return await outbox.declineRoom(roomId);
  } else {
    const answers = Object.fromEntries(newReaders.split(",").map((id) => [id, mayRead]));
    const readers = { ...(await rooms.getRoom(roomId))?.readers, ...answers };
    await rooms.updateRoom(roomId, { newReaders: undefined, readers });
  }
  await outbox.retryRoom(roomId);
}

/**
 * Once a room is private again, an earlier yes to everybody counts no longer, and nobody has to give it. The one to a large group
 * holds while people come and go, but not for another crowd after it was small.
 */
export async function expireConsent(state: ChatState, roomId: string): Promise<void> {
  const { service, chatDbKitRef } = state;
  const [kit, room, row] = [chatDbKitRef.value, service.getRoom(roomId), roomOf(state, roomId)];
  const isAsked = row?.newReaders === EVERYBODY;
  const isSmall = !!row?.isOpenWhenLarge && !!room && room.getJoinedMemberCount() <= SMALL_GROUP;
  if (!kit || !room || !(row?.isOpen || isAsked || isSmall) || isSentUnencrypted(service, room, row)) return;
  state.members.joinedUnencryptedIds.delete(roomId);
  await kit.rooms.updateRoom(roomId, {
    isOpen: undefined,
    ...(isSmall && { isOpenWhenLarge: undefined }),
    ...(isAsked && { newReaders: undefined }),
  });
  if (isAsked) await kit.outbox.retryRoom(roomId);
}
