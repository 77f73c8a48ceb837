import type { ChatDatabase } from "#entities/chat/db/index";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { ENCRYPTION_REQUIRED_ERROR } from "#entities/chat/messages/index";
import type { FileSecrets } from "#entities/chat/types";
import { findUnapprovedRecipients, areMembersOutdated, recipientsOf } from "./unapprovedRecipients";
import { hasUserConsent, isSentUnencrypted } from "./unencryptedRooms";

/** The part of a room's encryption that the outbox uses. */
export interface RoomCrypto {
  /** Hex names of the recipients in a chat of two. They don't depend on who the server says is in the room. */
  recipients?: readonly string[];
  /** Fetches missing keys of the members. */
  prepare(): Promise<unknown>;
  canBeEncrypt(): boolean;
  requiresEncryption(): boolean;
  encryptEvent(text: string, replaced?: Record<string, unknown>): Promise<Record<string, unknown>>;
  encryptFile(file: Blob): Promise<{ file: Blob; secrets: FileSecrets }>;
}

/** Returns null or undefined for rooms that the client does not know. */
export type GetRoomCrypto = (roomId: string) => Promise<RoomCrypto | null | undefined> | RoomCrypto | null | undefined;

/** Keys of members are missing. The message waits for them. */
export class EncryptionUnavailableError extends Error {
  constructor(step: string) {
    super(`${ENCRYPTION_REQUIRED_ERROR} — ${step}`);
  }
}

/** The message would have recipients that the user has not agreed to. It waits for the user's answer. */
export class ConsentMissingError extends Error {}

/** The room's current state is not known yet. The next sync brings it. */
export class RoomUnknownError extends Error {
  constructor(step: string) {
    super(`Room not known yet — ${step}`);
  }
}

interface RoomSources {
  db: ChatDatabase;
  service: MatrixClientService;
}

/** Throws if the message would have recipients that the user has not agreed to, and stores them, so that the user is asked. */
export async function checkRecipients({ db, service }: RoomSources, roomId: string): Promise<void> {
  const row = await db.rooms.get(roomId);
  const room = service.getRoom(roomId);
  // with outdated members, a third person in a chat of two could be taken for the recipient
  if (!row || (room && areMembersOutdated(service, room, row))) throw new RoomUnknownError("recipients");
  const newReaders = room && findUnapprovedRecipients(service, room, row);
  if (!newReaders) return;
  await db.rooms.update(roomId, { newReaders });
  throw new ConsentMissingError(`New recipients: ${newReaders}`);
}

/** The encryption to use, or null if messages of the room are sent unencrypted. `step` names the operation in errors. */
export async function chooseCrypto(
  { getRoomCrypto, ...rooms }: RoomSources & { getRoomCrypto: GetRoomCrypto },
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
