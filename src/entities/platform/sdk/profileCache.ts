/**
 * Profiles as an account of this device knows them, in memory and beyond a reload. A copy counts as fresh for some minutes; an
 * older one still serves while no node can be asked, and tells what has changed.
 */
import { ResoursesDB } from "./indexedCache.ts";
import type { RawProfile } from "./profiles.ts";

/** What decides whether two people can read each other. */
export type KeyClaim = Pick<RawProfile, "id" | "k">;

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
  /** People whose profile each proxy tells in another way. */
  readonly unclear = new Set<string>();
  readonly #copies = new Map<string, Copy>();
  /** Keys that were in use before profiles were remembered for each account. */
  readonly #formerKeys = new Map<string, string>();
  #stored?: ResoursesDB;

  /** A guest's are not stored. */
  constructor(readonly owner: string) {
    if (owner && globalThis.indexedDB)
      this.#stored = new ResoursesDB(page.testhalvora ? "hsdk_test" : "hsdk_production", 1, [STORE]);
  }

  get = (address: string): RawProfile | undefined => this.#copies.get(address)?.profile;

  /** What one proxy alone can't change. `named` is what a proxy says of somebody whose keys alone are known. */
  known(address: string, named?: RawProfile): RawProfile | undefined {
    const profile = this.get(address);
    const k = this.#formerKeys.get(address);
    if (!profile) return named && k ? { ...named, k } : undefined;
    const isDoubtful = address === this.owner && profile.unconfirmed;
    return this.unclear.has(address) || isDoubtful ? undefined : profile;
  }

  /** Fetches what an earlier page has stored. */
  async recall(addresses: string[]): Promise<void> {
    await Promise.all(addresses.map((address) => this.#copies.has(address) || this.#recallOne(address)));
  }

  async #recallOne(address: string): Promise<void> {
    const stored = this.#stored;
    // an absent copy is a failure of the cache; earlier versions had one for all accounts, also without a name
    const found = await stored
      ?.get(STORE, [this.owner, address])
      .catch(() => stored.get(STORE, address))
      .catch(() => undefined);
    if (!found || this.#copies.has(address)) return;
    const { n, isProven, id, unconfirmed, claims } = found.data;
    // somebody without a name is asked for at once: proxies have differed about it
    if (n?.trim()) this.#copies.set(address, { profile: found.data, loaded: found.date });
    else if (isProven || claims || (unconfirmed && id !== undefined))
      this.#copies.set(address, { profile: found.data, loaded: 0 });
    else if (found.data.k) this.#formerKeys.set(address, found.data.k);
  }

  /** Takes over keys for somebody, whatever the proxies say of them; with the number, as proven ones. */
  async keepKeys(address: string, k: string, id?: number): Promise<void> {
    await this.recall([address]);
    const profile = this.get(address);
    const proof = id === undefined ? { isProven: undefined, unconfirmed: true } : { id, isProven: true };
    const kept = { ...(profile ?? { address, n: "" }), k, ...proof };
    if (profile) this.#copies.set(address, { profile: kept, loaded: now() });
    else this.#formerKeys.set(address, k);
    await this.#store(address, kept);
  }

  /** Forgets what is stored. Nothing is stored any more, not even what is on its way. */
  async close(): Promise<void> {
    const stored = this.#stored;
    this.#stored = undefined;
    await stored?.clear(STORE, IDBKeyRange.bound([this.owner], [this.owner, []]));
    await stored?.clear(STORE, IDBKeyRange.upperBound([], true)); // the copies for all accounts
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
    void this.#store(address, profile);
  }

  /** Serves while others are asked about somebody new. */
  show(address: string, profile: RawProfile): void {
    this.#copies.set(address, { profile: { ...profile, k: undefined, unconfirmed: true }, loaded: 0 });
  }

  /** Nothing but its number is known for now, if that: it orders the readers of a message. */
  doubt(address: string, known: Pick<RawProfile, "id" | "isProven" | "claims">): void {
    this.unclear.add(address);
    this.#copies.set(address, { profile: { address, n: "", unconfirmed: true, ...known }, loaded: 0 });
  }

  drop(address: string): void {
    this.unclear.delete(address);
    this.#copies.delete(address);
  }

  async #store(address: string, profile: RawProfile): Promise<void> {
    await this.#stored
      ?.set(STORE, KEPT_FOR, [this.owner, address], profile)
      .catch((error: unknown) => console.warn("[hsdk] profile not kept:", error));
  }
}
