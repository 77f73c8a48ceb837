import { MAX_FILE_SIZE_BYTES } from "#entities/chat/outbox/index";
import type { ChatStore } from "#entities/chat/store/index";
import { withTimeout } from "#shared/lib/async/timeout";
import { reportSendError } from "../sendError";

const MB = 1024 * 1024;
const LIMIT_TIMEOUT_MS = 2000;

const serverLimits = new WeakMap<ChatStore["service"], number>();

/** The server's limit may be lower than the application's. If it can't be fetched, too large files fail at the upload. */
export async function fetchUploadLimit({ service }: ChatStore): Promise<number> {
  const cached = serverLimits.get(service);
  if (cached) return cached;
  const serverLimit = await withTimeout(service.getUploadLimit(), LIMIT_TIMEOUT_MS, "Upload limit").catch(
    () => undefined,
  );
  const limit = Math.min(serverLimit ?? Infinity, MAX_FILE_SIZE_BYTES);
  if (serverLimit) serverLimits.set(service, limit);
  return limit;
}

async function findFreeSpace(): Promise<number> {
  const { quota = Infinity, usage = 0 } = (await navigator.storage?.estimate?.()) ?? {};
  return quota - usage;
}

const namesOf = (files: readonly File[]) => files.map(({ name }) => name);

/**
 * Reports files that are too large for the server or for this device, which stores them until they are uploaded. Returns
 * the rest.
 */
export async function refuseUnsendable(chat: ChatStore, files: readonly File[]): Promise<File[]> {
  const limit = await fetchUploadLimit(chat);
  const small = files.filter(({ size }) => size <= limit);
  const tooLarge = files.filter(({ size }) => size > limit);
  if (tooLarge.length) reportSendError("fileTooLarge", { names: namesOf(tooLarge), limit: Math.floor(limit / MB) });

  let freeSpace = await findFreeSpace();
  const storable: File[] = [];
  const unstorable: File[] = [];
  for (const file of small) {
    if (file.size <= freeSpace) {
      storable.push(file);
      freeSpace -= file.size;
    } else unstorable.push(file);
  }
  if (unstorable.length) reportSendError("storageFull", { names: namesOf(unstorable) });
  return storable;
}
