import type { ChatDatabase } from "#entities/chat/db/index";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { ENCRYPTION_REQUIRED_ERROR } from "#entities/chat/messages/index";
import type { FileSecrets } from "#entities/chat/types";
import { findUnapprovedRecipients, areMembersOutdated, recipientsOf } from "./unapprovedRecipients";
import { hasUserConsent, isSentUnencrypted } from "./unencryptedRooms";

/** What the outbox asks of a room's encryption. */
export interface RoomCrypto {
  /** In a conversation of two: who the others are, whatever the server says of the room. */
  recipients?: readonly string[];
  /** Asks for the members' keys, where some are missing. */
  prepare(): Promise<unknown>;
  canBeEncrypt(): boolean;
  requiresEncryption(): boolean;
  encryptEvent(text: string, replaced?: Record<string, unknown>): Promise<Record<string, unknown>>;
  encryptFile(file: Blob): Promise<{ file: Blob; secrets: FileSecrets }>;
}

/** Nothing for rooms that the client does not know. */
export type GetRoomCrypto = (roomId: string) => Promise<RoomCrypto | null | undefined> | RoomCrypto | null | undefined;

/** Members' keys are missing. Nothing is wrong with the message: it waits for them. */
export class EncryptionUnavailableError extends Error {
  constructor(step: string) {
    super(`${ENCRYPTION_REQUIRED_ERROR} — ${step}`);
  }
}

/** Others could read the message than those for whom it is meant. It waits for the user's word. */
export class ConsentMissingError extends Error {}

/** The client, or the database, does not have the room as it is now. Both hear of it soon. */
export class RoomUnknownError extends Error {
  constructor(step: string) {
    super(`Room not known yet — ${step}`);
  }
}

interface Rooms {
  db: ChatDatabase;
  service: MatrixClientService;
}

/** Fails, and has the user asked, when what is sent now could be read by others than before. */
export async function checkRecipients({ db, service }: Rooms, roomId: string): Promise<void> {
  const row = await db.rooms.get(roomId);
  const room = service.getRoom(roomId);
  // without it, whoever is in a conversation of two would count as one of the two
  if (!row || (room && areMembersOutdated(service, room, row))) throw new RoomUnknownError("readers");
  const newReaders = room && findUnapprovedRecipients(service, room, row);
  if (!newReaders) return;
  await db.rooms.update(roomId, { newReaders });
  throw new ConsentMissingError(`New readers: ${newReaders}`);
}

/** The encryption to use; null when the room is known to be one whose messages leave in clear. */
export async function chooseCrypto(
  { getRoomCrypto, ...rooms }: Rooms & { getRoomCrypto: GetRoomCrypto },
  roomId: string,
  step: string,
): Promise<RoomCrypto | null> {
  const { db, service } = rooms;
  const crypto = await getRoomCrypto(roomId);
  const row = await db.rooms.get(roomId);
  if (crypto) crypto.recipients = row && recipientsOf(row);
  await crypto?.prepare();
  await checkRecipients(rooms, roomId);
  if (crypto?.canBeEncrypt()) {
    if (row?.isOpen || row?.newReaders) await db.rooms.update(roomId, { isOpen: undefined, newReaders: undefined });
    return crypto;
  }
  const room = service.getRoom(roomId);
  if (!room) throw new RoomUnknownError(step);
  if (row && hasUserConsent(room, row) && isSentUnencrypted(service, room, row) && !crypto?.requiresEncryption())
    return null;
  throw new EncryptionUnavailableError(step);
}
