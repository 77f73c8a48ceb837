import type { Room } from "matrix-js-sdk";
import { isUnencryptedRoom } from "#entities/chat/crypto/index";
import { getJoinRule, MatrixKit, type MatrixClientService } from "#entities/chat/matrix/index";
import type { LocalRoom } from "#entities/chat/types";

/**
 * Whether messages in a room are sent unencrypted: in public groups and in those too large for encryption, never in a chat of
 * two.
 */
export function isSentUnencrypted(
  service: MatrixClientService,
  room: Room | null,
  row?: Pick<LocalRoom, "peer">,
): boolean {
  return !!room && !row?.peer && !new MatrixKit(service).isTetatetChat(room) && isUnencryptedRoom(room);
}

/**
 * Whether the user has agreed to send unencrypted messages to the room. For a private group whose size is around the limit,
 * the user is only asked once.
 */
export const hasUserConsent = (room: Room, { isOpen, isOpenWhenLarge }: LocalRoom): boolean =>
  !!isOpen || (!!isOpenWhenLarge && getJoinRule(room) !== "public");
