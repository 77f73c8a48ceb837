/**
 * Each tab registers an account of its own: with common records, a reload would show one newcomer the words of another. Who
 * closed the tab and comes back takes over what it has left.
 */
import { sessionVault } from "#shared/lib/storage/vault";

const MARK = "kavro-chat-registration";
const PATIENCE_MS = 500;

let place = globalThis.sessionStorage?.getItem(MARK) ?? "";
let isHeld = false;

/** The name of this tab's record in the session's vault. */
export const recordName = (name: string) => `registration:${place}:${name}`;

export const forgetRecords = (): void => {
  for (const name of sessionVault.names(recordName(""))) void sessionVault.remove(name);
};

/** Resolves to false when another tab has the place. A tab that was copied begins with the place of the first. */
const hold = (wanted: string): Promise<boolean> =>
  new Promise((resolve) => {
    if (!navigator.locks) return resolve(true);
    const untilClosed = () => {
      resolve(true);
      return new Promise(() => {});
    };
    // a page that is being left gives its place away a moment later
    const options = { signal: AbortSignal.timeout(PATIENCE_MS) };
    navigator.locks.request(`${MARK}:${wanted}`, options, untilClosed).catch(() => resolve(false));
  });

/** To be awaited before the form reads what is kept. */
export async function takePlace(): Promise<void> {
  if (isHeld) return;
  const left = sessionVault.names("registration:").map((name) => name.split(":")[1]);
  for (const known of new Set([place, ...left])) {
    if (!known || !(await hold(known))) continue;
    place = known;
    isHeld = true;
    break;
  }
  if (!isHeld) {
    place = crypto.randomUUID();
    isHeld = await hold(place);
  }
  sessionStorage.setItem(MARK, place);
}
