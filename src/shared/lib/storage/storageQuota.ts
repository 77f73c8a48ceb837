/**
 * The quota of local storage: some five million characters for all accounts of the site. Records that other people can fill
 * have a limit. Caches are evicted when there is no space for data that can't be loaded again.
 */

/** Characters in a record that other people can fill, a tenth of the quota. */
const MAX_LENGTH = 500_000;

/** Caches: the older client's lists of notifications, one for each account, and the names and pictures of people. */
export const NOTIFICATIONS_SUFFIX = "notificationsv15";
export const PROFILES_KEY = "merelin-chat-users";
const isCache = (key: string) => key.endsWith(NOTIFICATIONS_SUFFIX) || key === PROFILES_KEY;

/** The entries that fit into one record, the first ones preferred. An entry that is too long doesn't exclude shorter ones. */
export function takeWithinQuota<T>(entries: readonly T[], lengthOf: (entry: T) => number): T[] {
  let left = MAX_LENGTH;
  return entries.filter((entry) => {
    const length = lengthOf(entry) + 1;
    if (length > left) return false;
    left -= length;
    return true;
  });
}

/** Evicts the caches when the quota is reached. Throws when that doesn't free enough space. */
export function storeFreeingSpace(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {
    const keys = Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i) ?? "");
    for (const cache of keys.filter(isCache)) localStorage.removeItem(cache);
    localStorage.setItem(key, text);
  }
}

let reportFailure = () => {};
/** Sets the function that tells the user that something could not be stored. */
export const onStoreFailure = (report: () => void): void => void (reportFailure = report);

/** As `storeFreeingSpace`, but returns false instead of throwing. */
export function storeIfSpace(key: string, text: string): boolean {
  try {
    storeFreeingSpace(key, text);
    return true;
  } catch (error) {
    console.warn("[storage] not stored:", key, error);
    reportFailure();
    return false;
  }
}
