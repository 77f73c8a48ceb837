import type { HcryptoRoom } from "#entities/chat/crypto/index";
import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, FileSecrets } from "#entities/chat/types";
import { hexEncodeName } from "#entities/platform/hexName";
import { sleep, withTimeout } from "#shared/lib/async/timeout";
import { FileError } from "./fileError";

const ROOM_TIMEOUT_MS = 5000;
const ROOM_CHECK_INTERVAL_MS = 100;
const DECRYPT_TIMEOUT_MS = 60_000;
/** Larger files are decrypted one after the other, since decryption takes twice their size in memory. */
const LARGE_FILE_BYTES = 32 * 1024 * 1024;

let lastLarge: Promise<unknown> = Promise.resolve();

export interface FileKey {
  decrypt(bytes: Blob): Promise<Blob>;
}

/** Called before the download, which would be useless without the key. */
export async function findKey(
  chat: ChatStore,
  { roomId, senderId, timestamp }: DisplayMessage,
  secrets: FileSecrets,
  signal: AbortSignal,
): Promise<FileKey> {
  const room = await findRoom(chat, roomId, signal);
  const event = { sender: hexEncodeName(senderId), origin_server_ts: timestamp, content: { info: { secrets } } };
  const key = await room.decryptKey(event).catch((error: unknown) => {
    throw cryptoError(error);
  });
  const decrypt = (bytes: Blob) =>
    withTimeout(
      room.decryptFile(bytes, key).catch((error) => {
        throw cryptoError(error);
      }),
      DECRYPT_TIMEOUT_MS,
      "decryptFile",
    );
  return {
    decrypt(bytes) {
      if (bytes.size < LARGE_FILE_BYTES) return decrypt(bytes);
      const work = lastLarge.then(() => decrypt(bytes));
      lastLarge = work.catch(() => {});
      return work;
    },
  };
}

function cryptoError(cause: unknown): FileError {
  const reason = cause instanceof Error && cause.message;
  if (reason === "emptykey") return new FileError("keys", "Members' keys are missing"); // they may still arrive
  if (reason === "nocode") return new FileError("network", "The code that decrypts is missing", { cause });
  return new FileError("crypto", "Not decrypted", { cause, isFinal: true });
}

/** Waits for the room, since the client loads its rooms only after the page has opened. */
async function findRoom(chat: ChatStore, roomId: string, signal: AbortSignal): Promise<HcryptoRoom> {
  const deadline = Date.now() + ROOM_TIMEOUT_MS;
  for (;;) {
    const room = await chat.ensureRoomCrypto(roomId);
    if (room) return room;
    if (Date.now() > deadline) throw new FileError("keys", `Room crypto not initialised: ${roomId}`, { isFinal: true });
    await sleep(ROOM_CHECK_INTERVAL_MS, signal);
  }
}
