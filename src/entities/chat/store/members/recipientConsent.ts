/**
 * The user's consent to recipients that they may not expect: a third person in a conversation of two, or everybody, once a
 * group is no longer encrypted. Messages wait for it; `outbox/unapprovedRecipients.ts` finds out whether it is needed.
 */
import { EVERYBODY, isSentUnencrypted } from "#entities/chat/outbox/index";
import type { LocalRoom } from "#entities/chat/types";
import { getDbKit } from "../account";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { isRoomPublic } from "./roomAccess";

/** Half the number of members from which a group is no longer encrypted. */
const MAX_SMALL_GROUP = 25;

/** `recipients`: the value of `newReaders` for which the user was asked. More people may have joined since. */
export async function setRecipientConsent(
  state: ChatState,
  roomId: string,
  recipients: string,
  mayRead: boolean,
): Promise<void> {
  const { rooms, outbox } = getDbKit(state);
  if (recipients === EVERYBODY) {
    const consent: Partial<LocalRoom> = {
      isOpen: true,
      ...(!isRoomPublic(state, roomId) && { isOpenWhenLarge: true }),
    };
    await rooms.updateRoom(roomId, { newReaders: undefined, ...(mayRead && consent) });
    if (!mayRead) return await outbox.declineRoom(roomId);
  } else {
    const answers = Object.fromEntries(recipients.split(",").map((id) => [id, mayRead]));
    const readers = { ...(await rooms.getRoom(roomId))?.readers, ...answers };
    await rooms.updateRoom(roomId, { newReaders: undefined, readers });
  }
  await outbox.retryRoom(roomId);
}

/**
 * Ends the consent to unencrypted messages once the room is encrypted again. The consent for a large group stays while its
 * size changes around the limit, and ends once the group is small.
 */
export async function expireConsent(state: ChatState, roomId: string): Promise<void> {
  const { service, chatDbKitRef } = state;
  const [kit, room, row] = [chatDbKitRef.value, service.getRoom(roomId), roomOf(state, roomId)];
  const isAsked = row?.newReaders === EVERYBODY;
  const isSmall = !!row?.isOpenWhenLarge && !!room && room.getJoinedMemberCount() <= MAX_SMALL_GROUP;
  if (!kit || !room || !(row?.isOpen || isAsked || isSmall) || isSentUnencrypted(service, room, row)) return;
  state.members.joinedUnencryptedIds.delete(roomId);
  await kit.rooms.updateRoom(roomId, {
    isOpen: undefined,
    ...(isSmall && { isOpenWhenLarge: undefined }),
    ...(isAsked && { newReaders: undefined }),
  });
  if (isAsked) await kit.outbox.retryRoom(roomId);
}
