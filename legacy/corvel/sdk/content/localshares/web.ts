/** Saved posts in the storage of a browser, which has no room for videos. */
import { storedKeys } from "../../../stored.ts";
import type { LocalShares } from "../localshares.ts";
import type { Place, SavedShare } from "./types.ts";

const KEY = /^saved2_share_([A-Za-z\d]+)$/;
const keyOf = (id: string) => `saved2_share_${id}`;

export function webPlace(shares: LocalShares): Place {
  const get = async (id: string): Promise<SavedShare> => ({ id, share: JSON.parse(localStorage.getItem(keyOf(id))!) });
  return {
    write: async (stored) => localStorage.setItem(keyOf(stored.id), JSON.stringify(stored)),
    get,
    async getall() {
      const ids = storedKeys().flatMap((key) => KEY.exec(key)?.[1] ?? []);
      const found = await Promise.all(ids.map((id) => get(id).catch(() => ({ id, share: null }))));
      return found.filter((saved) => saved.share !== null);
    },
    async delete(id) {
      shares.clearfromstorage(id);
      localStorage.removeItem(keyOf(id));
    },
  };
}
