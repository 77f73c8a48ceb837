/**
 * Each tab registers an account of its own, and keeps its form and recovery phrase in a slot of the session's vault: with a
 * common one, a reload could show one user the phrase of another. A new tab takes over the slot of a closed one.
 */
import { sessionVault } from "#shared/lib/storage/vault";

const STORAGE_KEY = "kavro-chat-registration";
const LOCK_TIMEOUT_MS = 500;

let slot = globalThis.sessionStorage?.getItem(STORAGE_KEY) ?? "";
let isClaimed = false;

/** The name in the vault of a record in this tab's slot. */
export const recordName = (name: string) => `registration:${slot}:${name}`;

export const clearSlot = (): void => {
  for (const name of sessionVault.names(recordName(""))) void sessionVault.remove(name);
};

/** Holds the slot's lock until the tab closes. Resolves to false when another tab has it. */
const lockSlot = (id: string): Promise<boolean> =>
  new Promise((resolve) => {
    if (!navigator.locks) return resolve(true);
    const untilClosed = () => {
      resolve(true);
      return new Promise(() => {});
    };
    // the timeout gives a page that is just being reloaded the time to release its lock
    const options = { signal: AbortSignal.timeout(LOCK_TIMEOUT_MS) };
    navigator.locks.request(`${STORAGE_KEY}:${id}`, options, untilClosed).catch(() => resolve(false));
  });

/** Must be awaited before the form reads its records. A duplicated tab gets a slot of its own, since the original has the lock. */
export async function claimSlot(): Promise<void> {
  if (isClaimed) return;
  const stored = sessionVault.names("registration:").map((name) => name.split(":")[1]);
  for (const id of new Set([slot, ...stored])) {
    if (!id || !(await lockSlot(id))) continue;
    slot = id;
    isClaimed = true;
    break;
  }
  if (!isClaimed) {
    slot = crypto.randomUUID();
    isClaimed = await lockSlot(slot);
  }
  sessionStorage.setItem(STORAGE_KEY, slot);
}
