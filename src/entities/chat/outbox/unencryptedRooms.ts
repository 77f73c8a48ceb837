import type { Room } from "matrix-js-sdk";
import { isUnencryptedRoom } from "#entities/chat/crypto/index";
import { getJoinRule, MatrixKit, type MatrixClientService } from "#entities/chat/matrix/index";
import type { LocalRoom } from "#entities/chat/types";

/** Whether what is written there leaves in clear: to groups that all can enter, or that are too large. Never between two. */
export function isSentUnencrypted(
  service: MatrixClientService,
  room: Room | null,
  row?: Pick<LocalRoom, "peer">,
): boolean {
  return !!room && !row?.peer && !new MatrixKit(service).isTetatetChat(room) && isUnencryptedRoom(room);
}

/** Whether the user has agreed to that. In a large group people come and go, and nobody wants to be asked each time. */
export const hasUserConsent = (room: Room, { isOpen, isOpenWhenLarge }: LocalRoom): boolean =>
  !!isOpen || (!!isOpenWhenLarge && getJoinRule(room) !== "public");
