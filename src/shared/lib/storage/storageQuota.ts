/**
 * Local storage holds some five million characters for all accounts of the site. What comes from other people has a
 * limit there, and what can be had again gives way to what people would miss.
 */

/** Characters in one such record, a tenth of all. */
const MOST = 500_000;

/** Names of records that are only a help: the older client's lists of notices, by account, and names and pictures. */
export const NOTIFICATIONS_SUFFIX = "notificationsv15";
export const PROFILES_KEY = "merelin-chat-users";
const isHelp = (key: string) => key.endsWith(NOTIFICATIONS_SUFFIX) || key === PROFILES_KEY;

/** Those that have room together. The first ones go first, and one that is too long keeps out no other. */
export function takeWithinQuota<T>(entries: readonly T[], lengthOf: (entry: T) => number): T[] {
  let room = MOST;
  return entries.filter((entry) => {
    const length = lengthOf(entry) + 1;
    if (length > room) return false;
    room -= length;
    return true;
  });
}

/** Stores what must not get lost. Throws when there is no room even so. */
export function storeFreeingSpace(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {
    const keys = Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i) ?? "");
    for (const help of keys.filter(isHelp)) localStorage.removeItem(help);
    localStorage.setItem(key, text);
  }
}

let tellUnkept = () => {};
/** Names who tells the person that something was not kept. */
export const onStoreFailure = (tell: () => void): void => void (tellUnkept = tell);

/** The same for what the page can go on without: it never fails. Gives whether it was kept. */
export function storeIfSpace(key: string, text: string): boolean {
  try {
    storeFreeingSpace(key, text);
    return true;
  } catch (error) {
    console.warn("[storage] not kept:", key, error);
    tellUnkept();
    return false;
  }
}
