/** Saved posts in the storage of a browser, which has no room for videos. */
import { storedKeys, readText } from "../../../localStorage";
import type { LocalShares } from "../localshares";
import { NO_ROOM, type Place, type SavedShare } from "./types";

const KEY = /^saved2_share_([A-Za-z\d]+)$/;
/** Characters in all saved posts. Their authors decide how long each is, and payments need the storage too. */
const MOST = 2_000_000;
const keyOf = (id: string) => `saved2_share_${id}`;

const savedKeys = () => storedKeys().filter((key) => KEY.test(key));

function write(key: string, text: string): void {
  const others = savedKeys().filter((other) => other !== key);
  const length = others.reduce((sum, other) => sum + readText(other)!.length, text.length);
  if (length > MOST) throw NO_ROOM;
  try {
    localStorage.setItem(key, text);
  } catch {
    throw NO_ROOM;
  }
}

export function webPlace(shares: LocalShares): Place {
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
