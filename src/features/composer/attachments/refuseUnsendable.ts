import { MAX_FILE_BYTES } from "#entities/chat/outbox/index";
import type { ChatStore } from "#entities/chat/store/index";
import { withTimeout } from "#shared/lib/async/timeout";
import { reportSendError } from "../sendError";

const MB = 1024 * 1024;
const LIMIT_TIMEOUT_MS = 2000;

const serverLimits = new WeakMap<ChatStore["service"], number>();

/** The server's own limit may be lower. While it can't be asked, the upload will show. */
export async function askLimit({ service }: ChatStore): Promise<number> {
  const known = serverLimits.get(service);
  if (known) return known;
  const told = await withTimeout(service.getUploadLimit(), LIMIT_TIMEOUT_MS, "Upload limit").catch(() => undefined);
  const limit = Math.min(told ?? Infinity, MAX_FILE_BYTES);
  if (told) serverLimits.set(service, limit);
  return limit;
}

async function findFreeSpace(): Promise<number> {
  const { quota = Infinity, usage = 0 } = (await navigator.storage?.estimate?.()) ?? {};
  return quota - usage;
}

const namesOf = (files: readonly File[]) => files.map(({ name }) => name);

/** Names the files that can't be sent, and gives the rest. Each is kept on this device until the server has it. */
export async function refuseUnsendable(chat: ChatStore, files: readonly File[]): Promise<File[]> {
  const limit = await askLimit(chat);
  const small = files.filter(({ size }) => size <= limit);
  const tooLarge = files.filter(({ size }) => size > limit);
  if (tooLarge.length) reportSendError("fileTooLarge", { names: namesOf(tooLarge), limit: Math.floor(limit / MB) });

  let free = await findFreeSpace();
  const fitting = small.filter(({ size }) => size <= free && (free -= size) >= 0);
  const left = small.filter((file) => !fitting.includes(file));
  if (left.length) reportSendError("storageFull", { names: namesOf(left) });
  return fitting;
}
