import type { HcryptoRoom } from "#entities/chat/crypto/index";
import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, FileSecrets } from "#entities/chat/types";
import { hexEncodeName } from "#entities/platform/hexName";
import { sleep, withTimeout } from "#shared/lib/async/timeout";
import { FileError } from "./fileError";

const ROOM_WAIT_MS = 5000;
const ROOM_LOOK_MS = 100;
const DECRYPT_TIMEOUT_MS = 60_000;
/** Larger files are decrypted one at a time: each takes twice its size in memory. */
const LARGE = 32 * 1024 * 1024;

let lastLarge: Promise<unknown> = Promise.resolve();

export interface FileKey {
  decrypt(bytes: Blob): Promise<Blob>;
}

/** Finds the key first: without it there is no use in downloading. */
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
      if (bytes.size < LARGE) return decrypt(bytes);
      const work = lastLarge.then(() => decrypt(bytes));
      lastLarge = work.catch(() => {});
      return work;
    },
  };
}

function cryptoError(cause: unknown): FileError {
  const reason = cause instanceof Error && cause.message;
  if (reason === "emptykey") return new FileError("keys", "Members' keys are missing"); // they have not come yet
  if (reason === "nocode") return new FileError("network", "The code that decrypts is missing", { cause });
  return new FileError("crypto", "Not decrypted", { cause, isFinal: true });
}

/** The client may not have its rooms yet, when the page has just been opened. */
async function findRoom(chat: ChatStore, roomId: string, signal: AbortSignal): Promise<HcryptoRoom> {
  const latest = Date.now() + ROOM_WAIT_MS;
  for (;;) {
    const room = await chat.ensureRoomCrypto(roomId);
    if (room) return room;
    if (Date.now() > latest) throw new FileError("keys", `Room crypto not initialised: ${roomId}`, { isFinal: true });
    await sleep(ROOM_LOOK_MS, signal);
  }
}
