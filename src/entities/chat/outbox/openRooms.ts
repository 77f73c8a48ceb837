import type { Room } from "matrix-js-sdk";
import { isTooLarge } from "#entities/chat/crypto/index";
import { getJoinRule, MatrixKit, type MatrixClientService } from "#entities/chat/matrix/index";
import type { LocalRoom } from "#entities/chat/types";

/** Whether what is written there leaves in clear: to groups that all can enter, or that are too large. Never between two. */
export function isSentInClear(service: MatrixClientService, room: Room | null, row?: Pick<LocalRoom, "peer">): boolean {
  if (!room || row?.peer || new MatrixKit(service).isTetatetChat(room)) return false;
  return getJoinRule(room) === "public" || isTooLarge(room);
}
