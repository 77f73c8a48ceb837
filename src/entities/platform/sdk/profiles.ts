/** Loads profiles, many with one call, and hands them out. */
import type { Api } from "../node/index.ts";
import { nodeMethods } from "./nodeMethods.ts";
import { ProfileCache } from "./profileCache.ts";

/** A profile with the short names of its chain record. */
export interface RawProfile {
  address: string;
  id: number;
  n: string;
  l?: string;
  a?: string;
  s?: string;
  i?: string;
  b?: string;
  r?: string;
  /** Public keys, joined by commas. */
  k?: string;
  regdate?: number;
  /** What others' ratings of the person's posts and comments amount to. */
  reputation?: number;
  /** What the platform has made of the person, such as "moderator". */
  badges?: string[];
}

const BATCH_SIZE = 70;
/** Addresses asked for within this time go into one call. */
const BATCH_DELAY = 10;

export class Profiles {
  readonly #api: Pick<Api, "rpc">;
  #cache = new ProfileCache();
  readonly #loading = new Map<string, Promise<void>>();
  #nextBatch?: { addresses: string[]; loaded: Promise<void> };

  constructor(api: Pick<Api, "rpc">) {
    this.#api = api;
  }

  /**
   * Ends when the profiles are there; people without a profile have none. Fails when no node could be asked, unless an
   * older copy will do: `update` wants the node's own answer. The second parameter makes no difference here, since the
   * chat needs the keys that a light profile would lack.
   */
  async load(addresses: string[], _light = false, update = false): Promise<void> {
    if (!update) await this.#cache.recall(addresses);
    const wanted = [...new Set(addresses)].filter((address) => address && (update || !this.#cache.isFresh(address)));
    await Promise.all(
      wanted.map((address) =>
        this.#loadOne(address).catch((error) => {
          if (update || !this.#cache.get(address)) throw error;
        }),
      ),
    );
  }

  /** For a logout: the profiles tell whom somebody knows. */
  async forget(): Promise<void> {
    const former = this.#cache;
    this.#cache = new ProfileCache();
    await former.close();
  }

  /** What is known serves until the next load, which asks a node. */
  expire = (address?: string): void => this.#cache.expire(address);

  getRawProfile = (address: string): RawProfile | undefined => this.#cache.get(address);

  /** The older client's name for it. */
  getShortForm = (address: string) => this.get(address);

  get(address: string) {
    const raw = this.#cache.get(address);
    if (!raw?.n?.trim()) return undefined;
    return {
      address,
      id: raw.id,
      name: raw.n,
      about: raw.a ?? "",
      image: raw.i ?? "",
      site: raw.s ?? "",
      language: raw.l ?? "",
      reputation: raw.reputation,
      keys: raw.k?.split(",").filter(Boolean) ?? [],
      export: () => raw,
    };
  }

  #loadOne(address: string): Promise<void> {
    let loading = this.#loading.get(address);
    if (!loading) {
      loading = this.#joinBatch(address).finally(() => this.#loading.delete(address));
      this.#loading.set(address, loading);
    }
    return loading;
  }

  #joinBatch(address: string): Promise<void> {
    if (!this.#nextBatch || this.#nextBatch.addresses.length === BATCH_SIZE) {
      const addresses: string[] = [];
      const batch = { addresses, loaded: this.#loadBatch(addresses) };
      this.#nextBatch = batch;
    }
    this.#nextBatch.addresses.push(address);
    return this.#nextBatch.loaded;
  }

  async #loadBatch(addresses: string[]): Promise<void> {
    const cache = this.#cache;
    await new Promise((resolve) => setTimeout(resolve, BATCH_DELAY));
    if (this.#nextBatch?.addresses === addresses) this.#nextBatch = undefined;
    const answer: unknown = await this.#api.rpc(nodeMethods.profiles, [addresses]);
    if (!Array.isArray(answer)) throw new Error("[hsdk] the node's profiles are no list");
    for (const profile of answer as RawProfile[]) cache.save(profile.address, profile);
  }
}
