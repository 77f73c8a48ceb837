/**
 * Caches profiles for one account, in memory and in IndexedDB. An entry is fresh for some minutes. After that it is
 * still used when no node responds, and to notice changes.
 */
import { page } from "#entities/platform/queue/page";
import type { RawProfile } from "./mergeProfile";
import { ResoursesDB } from "./indexedCache";
import { unixTime } from "./shell";

interface Entry {
  profile: RawProfile;
  /** Unix seconds. */
  loaded: number;
}

const STORE = "userInfoFull";
const LIFETIME_SECONDS = 365 * 24 * 3600;
const FRESH_SECONDS = 10 * 60;

/** Stored by earlier versions. Even older ones stored the keys of a person without the name. */
interface OldFields {
  isProven?: boolean;
  claims?: unknown;
}

function readStored({ isProven, claims, ...profile }: RawProfile & OldFields): RawProfile {
  const { n, id, k, unconfirmed, isSigned } = profile;
  const isNameless = !n?.trim();
  const wereInUse = isNameless && !!k && !claims && (!unconfirmed || id === undefined);
  const isTrusted = isSigned || isProven || wereInUse || undefined;
  return { ...profile, n: isNameless ? "" : n, unconfirmed: isNameless || unconfirmed, isSigned: isTrusted };
}

export class ProfileCache {
  readonly #entries = new Map<string, Entry>();
  readonly #stored?: ResoursesDB;
  #isActive = true;

  /** Without an account, nothing is stored. */
  constructor(readonly owner: string) {
    if (owner && globalThis.indexedDB)
      this.#stored = new ResoursesDB(page.testhalvora ? "hsdk_test" : "hsdk_production", undefined, [STORE]);
  }

  get = (address: string): RawProfile | undefined => this.#entries.get(address)?.profile;

  /** Reads stored entries into memory. */
  async recall(addresses: string[]): Promise<void> {
    await Promise.all(addresses.map((address) => this.#entries.has(address) || this.#recallOne(address)));
  }

  async #recallOne(address: string): Promise<void> {
    const stored = this.#stored;
    // the cache rejects when an entry is missing; earlier versions had common entries for all accounts
    const found = await stored
      ?.get(STORE, [this.owner, address])
      .catch(() => stored.get(STORE, address))
      .catch(() => undefined);
    if (found && !this.#entries.has(address))
      this.#entries.set(address, { profile: readStored(found.data), loaded: found.date });
  }

  /** Deletes the stored entries. */
  async clear(): Promise<void> {
    await this.#stored?.clear(STORE, IDBKeyRange.bound([this.owner], [this.owner, []]));
    await this.#stored?.clear(STORE, IDBKeyRange.upperBound([], true)); // the common entries of earlier versions
  }

  /** Called when another account is active: later answers for this one must not be stored any more. */
  end(): void {
    this.#isActive = false;
  }

  /** An entry on which the proxies disagree is never fresh. */
  isFresh(address: string): boolean {
    const { profile, loaded = 0 } = this.#entries.get(address) ?? {};
    // a new account has no `id` yet, but its chats need one
    const isComplete = !!profile?.n && profile.k !== undefined && (address !== this.owner || profile.id !== undefined);
    return isComplete && loaded > unixTime() - FRESH_SECONDS;
  }

  /** Makes the next load request the profile again; without an address, all profiles. */
  expire(address?: string): void {
    for (const [owner, entry] of this.#entries) if (!address || owner === address) entry.loaded = 0;
  }

  /** Stores a profile in memory and in the database. Without one, removes the entry from memory. */
  async save(address: string, profile: RawProfile | undefined): Promise<void> {
    if (!profile) return void this.#entries.delete(address);
    this.#entries.set(address, { profile, loaded: unixTime() });
    if (!this.#isActive) return;
    await this.#stored
      ?.set(STORE, LIFETIME_SECONDS, [this.owner, address], profile)
      .catch((error: unknown) => console.warn("[hsdk] profile not stored:", error));
  }
}
