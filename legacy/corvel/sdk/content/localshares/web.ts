/** Saved posts in the browser's local storage, which is too small for videos. */
import { storedKeys, readText } from "../../../localStorage";
import type { LocalShares } from "../localshares";
import { STORAGE_FULL, type ShareStorage, type SavedShare } from "./types";

const KEY = /^saved2_share_([A-Za-z\d]+)$/;
/** In characters, for all saved posts. Some space must be left for other records, such as payments. */
const MAX_TOTAL_LENGTH = 2_000_000;
const keyOf = (id: string) => `saved2_share_${id}`;

const savedKeys = () => storedKeys().filter((key) => KEY.test(key));

function write(key: string, text: string): void {
  const others = savedKeys().filter((other) => other !== key);
  const length = others.reduce((sum, other) => sum + readText(other)!.length, text.length);
  if (length > MAX_TOTAL_LENGTH) throw STORAGE_FULL;
  try {
    localStorage.setItem(key, text);
  } catch {
    throw STORAGE_FULL;
  }
}

export function createWebStorage(shares: LocalShares): ShareStorage {
  const get = async (id: string): Promise<SavedShare> => ({ id, share: JSON.parse(localStorage.getItem(keyOf(id))!) });
  return {
    write: async (stored) => write(keyOf(stored.id), JSON.stringify(stored)),
    get,
    async getall() {
      const ids = savedKeys().map((key) => KEY.exec(key)![1]);
      const found = await Promise.all(ids.map((id) => get(id).catch(() => ({ id, share: null }))));
      return found.filter((saved) => saved.share !== null);
    },
    async delete(id) {
      shares.clearfromstorage(id);
      localStorage.removeItem(keyOf(id));
    },
  };
}
