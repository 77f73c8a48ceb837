import { MEMBER_LIMIT } from "#entities/chat/crypto/index";
import { getJoinRule, MatrixKit, type MatrixClientService } from "#entities/chat/matrix/index";
import { ENCRYPTION_REQUIRED_ERROR } from "#entities/chat/messages/index";
import type { FileSecrets } from "#entities/chat/types";

/** What the outbox asks of a room's encryption. */
export interface RoomCrypto {
  /** Asks for the members' keys, where some are missing. */
  prepare(): Promise<unknown>;
  canBeEncrypt(): boolean;
  requiresEncryption(): boolean;
  encryptEvent(text: string): Promise<Record<string, unknown>>;
  encryptFile(file: Blob): Promise<{ file: Blob; secrets: FileSecrets }>;
}

/** Nothing for public rooms and for rooms that the client does not know. */
export type GetRoomCrypto = (roomId: string) => Promise<RoomCrypto | null | undefined> | RoomCrypto | null | undefined;

/** Members' keys are missing. Nothing is wrong with the message: it waits for them. */
export class EncryptionUnavailableError extends Error {
  constructor(step: string) {
    super(`${ENCRYPTION_REQUIRED_ERROR} — ${step}`);
  }
}

/** The client does not have the room. It may have been made after the client's last sync. */
export class RoomUnknownError extends Error {
  constructor(step: string) {
    super(`Room not known yet — ${step}`);
  }
}

/** The encryption to use; null when the room is known to be one whose messages leave in clear. */
export async function chooseCrypto(
  { service, getRoomCrypto }: { service: MatrixClientService; getRoomCrypto: GetRoomCrypto },
  roomId: string,
  step: string,
): Promise<RoomCrypto | null> {
  const crypto = await getRoomCrypto(roomId);
  await crypto?.prepare();
  if (crypto?.canBeEncrypt()) return crypto;
  const room = service.getRoom(roomId);
  if (!room) throw new RoomUnknownError(step);
  const isDirect = new MatrixKit(service).isTetatetChat(room);
  const isOpen = getJoinRule(room) === "public" || room.getJoinedMemberCount() >= MEMBER_LIMIT;
  if (isOpen && !isDirect && !crypto?.requiresEncryption()) return null;
  throw new EncryptionUnavailableError(step);
}
