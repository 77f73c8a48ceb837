/**
 * Profiles as an account of this device knows them, in memory and beyond a reload. A copy counts as fresh for some minutes; an
 * older one still serves while no node can be asked, and tells what has changed.
 */
import { ResoursesDB } from "./indexedCache.ts";
import type { RawProfile } from "./profiles.ts";

interface Copy {
  profile: RawProfile;
  /** Unix seconds. */
  loaded: number;
}

const page = globalThis as { testhalvora?: boolean };

const STORE = "userInfoFull";
const KEPT_FOR = 365 * 24 * 3600;
const FRESH_FOR = 10 * 60;

const now = () => Math.floor(Date.now() / 1000);

export class ProfileCache {
  /** Of whose profile each proxy says something else. */
  readonly unclear = new Set<string>();
  readonly #copies = new Map<string, Copy>();
  #stored?: ResoursesDB;

  /** A guest's are not stored. */
  constructor(readonly owner: string) {
    if (owner && globalThis.indexedDB)
      this.#stored = new ResoursesDB(page.testhalvora ? "hsdk_test" : "hsdk_production", 2, [STORE]);
  }

  #id = (address: string) => `${this.owner} ${address}`;

  get = (address: string): RawProfile | undefined => this.#copies.get(address)?.profile;
  known = (address: string) => (this.unclear.has(address) ? undefined : this.get(address));

  /** Nothing but its number is known for now: that orders the readers of a message. */
  doubt(address: string, id = 0): void {
    this.unclear.add(address);
    this.#copies.set(address, { profile: { address, id, n: "" }, loaded: 0 });
  }

  /** Fetches what an earlier page has stored. */
  async recall(addresses: string[]): Promise<void> {
    const recalled = addresses.map(async (address) => {
      if (!this.#stored || this.#copies.has(address)) return;
      const { data, date } = await this.#stored.get(STORE, this.#id(address));
      // earlier versions also kept profiles without a name
      if (data.n?.trim() && !this.#copies.has(address)) this.#copies.set(address, { profile: data, loaded: date });
    });
    await Promise.allSettled(recalled); // an absent copy is a failure of the cache
  }

  /** Forgets what is stored. Nothing is stored any more, not even what is on its way. */
  async close(): Promise<void> {
    const stored = this.#stored;
    this.#stored = undefined;
    await stored?.clear(STORE, IDBKeyRange.bound(this.#id(""), this.#id("\uffff")));
  }

  isFresh(address: string): boolean {
    return (this.#copies.get(address)?.loaded ?? 0) > now() - FRESH_FOR;
  }

  /** Of everybody when no address is given. */
  expire(address?: string): void {
    for (const [owner, copy] of this.#copies) if (!address || owner === address) copy.loaded = 0;
  }

  save(address: string, profile: RawProfile): void {
    this.unclear.delete(address);
    this.#copies.set(address, { profile, loaded: now() });
    this.#stored
      ?.set(STORE, KEPT_FOR, this.#id(address), profile)
      .catch((error: unknown) => console.warn("[hsdk] profile not kept:", error));
  }
}
