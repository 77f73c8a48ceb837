/** Loads profiles, many with one call, and hands them out. */
import type { Api } from "../node/index.ts";
import { agreedBy, askAll } from "../node/witnesses.ts";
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

/** What a person has signed, and the number that it has on the chain; the rest is what others make of it. */
const SIGNED = ["id", "n", "l", "a", "s", "i", "b", "r", "k"] as const;
type Signed = Pick<RawProfile, (typeof SIGNED)[number]>;
const signedPart = (profile: Signed) =>
  Object.fromEntries(SIGNED.map((field) => [field, profile[field] ?? ""])) as Signed;
const printTexts = (profile: Signed | null) => print(profile && { ...profile, k: "" });
const print = (profile: Signed | null) => (profile ? JSON.stringify(signedPart(profile)) : "");

type ProfileApi = Pick<Api, "rpc" | "rpcwide"> & { get: Pick<Api["get"], "proxies"> };

const BATCH_SIZE = 70;
/** Addresses asked for within this time go into one call. */
const BATCH_DELAY = 10;

export class Profiles {
  readonly #api: ProfileApi;
  readonly #owner: () => string | null;
  #opened = new ProfileCache("");
  readonly #loading = new Map<string, Promise<void>>();
  #nextBatch?: { addresses: string[]; loaded: Promise<void> };

  constructor(api: ProfileApi, owner: () => string | null) {
    this.#api = api;
    this.#owner = owner;
  }

  /** Each account has its own. */
  get #cache(): ProfileCache {
    const owner = this.#owner() ?? "";
    if (this.#opened.owner !== owner) this.#opened = new ProfileCache(owner);
    return this.#opened;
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
  async forget(owner = this.#owner() ?? ""): Promise<void> {
    const former = this.#opened.owner === owner ? this.#opened : new ProfileCache(owner);
    if (former === this.#opened) this.#opened = new ProfileCache("");
    await former.close();
  }

  /** What its owner publishes from this device needs no witness. */
  keep(address: string, published: object): void {
    const known = this.#cache.known(address);
    if (known) this.#cache.save(address, { ...known, ...published });
  }

  /** What is known serves until the next load, which asks a node. */
  expire = (address?: string): void => this.#cache.expire(address);

  /** Nobody may publish anything from it. */
  isUnclear = (address: string): boolean => this.#cache.unclear.has(address);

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
    const named = new Map((answer as RawProfile[]).map((profile) => [profile.address, profile]));
    await cache.recall(addresses);
    const isDoubtful = (address: string) => {
      const [known, profile] = [cache.known(address), named.get(address)];
      return known ? Boolean(profile) && print(profile!) !== print(known) : address === cache.owner;
    };
    const doubtful = addresses.filter(isDoubtful);
    for (const address of addresses)
      if (named.has(address) && !doubtful.includes(address)) cache.save(address, named.get(address)!);
    if (doubtful.length) await this.#settle(cache, doubtful, named);
  }

  /**
   * Who is known stays the same until two proxies tell of the same change; while only one answers, the change waits. The own
   * profile, which is published anew with each edit, needs two from the beginning, where two answer.
   */
  async #settle(cache: ProfileCache, addresses: string[], named: Map<string, RawProfile>): Promise<void> {
    const lists = await askAll<RawProfile[]>(this.#api, nodeMethods.profiles, [addresses]);
    for (const address of addresses) {
      const said = lists.map((list) => [list].flat().find((profile) => profile.address === address) ?? null);
      const known = cache.known(address);
      // null where there is none; own keys are known without them
      const agreed =
        said.length === 1 && !known ? said[0] : (agreedBy(said, print) ?? (known ? null : agreedBy(said, printTexts)));
      if (agreed) cache.save(address, agreed);
      else if (known) cache.save(address, this.#withoutChange(known, named.get(address)!));
      else if (agreed === undefined) cache.doubt(address, agreedBy(said.flatMap((profile) => profile?.id ?? [])));
    }
  }

  /** Keys come from the private key and never change, but may have been missing. */
  #withoutChange(known: RawProfile, named: RawProfile): RawProfile {
    const hasWitnesses = this.#api.get.proxies().length > 1;
    if (!hasWitnesses) return { ...named, id: known.id, k: known.k || named.k };
    console.warn("[hsdk] a proxy alone tells of another profile of", known.address);
    return { ...named, ...signedPart(known), k: known.k || named.k };
  }
}
