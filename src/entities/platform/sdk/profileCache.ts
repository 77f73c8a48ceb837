/**
 * Profiles as an account of this device knows them, in memory and beyond a reload. A copy counts as fresh for some minutes; an
 * older one still serves while no node can be asked, and tells what has changed.
 */
import { page } from "#entities/platform/queue/page";
import type { RawProfile } from "./mergeProfile";
import { ResoursesDB } from "./indexedCache";
import { unixTime } from "./shell";

interface Copy {
  profile: RawProfile;
  /** Unix seconds. */
  loaded: number;
}

const STORE = "userInfoFull";
const KEPT_FOR = 365 * 24 * 3600;
const FRESH_FOR = 10 * 60;

/** What earlier versions have noted. Those before them stored keys that were in use without a name. */
interface OldNotes {
  isProven?: boolean;
  claims?: unknown;
}

function readStored({ isProven, claims, ...profile }: RawProfile & OldNotes): RawProfile {
  const { n, id, k, unconfirmed, isSigned } = profile;
  const isNameless = !n?.trim();
  const wereInUse = isNameless && !!k && !claims && (!unconfirmed || id === undefined);
  const isSure = isSigned || isProven || wereInUse || undefined;
  return { ...profile, n: isNameless ? "" : n, unconfirmed: isNameless || unconfirmed, isSigned: isSure };
}

export class ProfileCache {
  readonly #copies = new Map<string, Copy>();
  readonly #stored?: ResoursesDB;
  #isKept = true;

  /** A guest's are not stored. */
  constructor(readonly owner: string) {
    if (owner && globalThis.indexedDB)
      this.#stored = new ResoursesDB(page.testhalvora ? "hsdk_test" : "hsdk_production", undefined, [STORE]);
  }

  get = (address: string): RawProfile | undefined => this.#copies.get(address)?.profile;

  /** Fetches what an earlier page has stored. */
  async recall(addresses: string[]): Promise<void> {
    await Promise.all(addresses.map((address) => this.#copies.has(address) || this.#recallOne(address)));
  }

  async #recallOne(address: string): Promise<void> {
    const stored = this.#stored;
    // an absent copy is a failure of the cache; earlier versions had one for all accounts
    const found = await stored
      ?.get(STORE, [this.owner, address])
      .catch(() => stored.get(STORE, address))
      .catch(() => undefined);
    if (found && !this.#copies.has(address))
      this.#copies.set(address, { profile: readStored(found.data), loaded: found.date });
  }

  /** Forgets what is stored. */
  async clear(): Promise<void> {
    await this.#stored?.clear(STORE, IDBKeyRange.bound([this.owner], [this.owner, []]));
    await this.#stored?.clear(STORE, IDBKeyRange.upperBound([], true)); // the copies for all accounts
  }

  /** Another account is active: what is still on its way for this one must not be stored after it was forgotten. */
  end(): void {
    this.#isKept = false;
  }

  /** What the proxies differ about is asked for anew each time. */
  isFresh(address: string): boolean {
    const { profile, loaded = 0 } = this.#copies.get(address) ?? {};
    // who has just registered lacks the number that chats need
    const isComplete = !!profile?.n && profile.k !== undefined && (address !== this.owner || profile.id !== undefined);
    return isComplete && loaded > unixTime() - FRESH_FOR;
  }

  /** For who knows of a change. Of everybody when no address is given. */
  expire(address?: string): void {
    for (const [owner, copy] of this.#copies) if (!address || owner === address) copy.loaded = 0;
  }

  /** Without a profile, there is nobody. */
  async save(address: string, profile: RawProfile | undefined): Promise<void> {
    if (!profile) return void this.#copies.delete(address);
    this.#copies.set(address, { profile, loaded: unixTime() });
    if (!this.#isKept) return;
    await this.#stored
      ?.set(STORE, KEPT_FOR, [this.owner, address], profile)
      .catch((error: unknown) => console.warn("[hsdk] profile not kept:", error));
  }
}
