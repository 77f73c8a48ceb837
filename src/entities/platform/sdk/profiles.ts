/** Loads profiles, many with one call, and hands them out. */
import type { Api } from "../node/index.ts";
import { withoutThoseBehind } from "../node/behind.ts";
import { agreedBy, asking, PROXIES_DISAGREE, type Answer, type Confirmed } from "../node/witnesses.ts";
import { nodeMethods } from "./nodeMethods.ts";
import { ProfileCache, type KeyClaim } from "./profileCache.ts";

/** A profile with the short names of its chain record. */
export interface RawProfile {
  address: string;
  /** The number of the person's registration. */
  id?: number;
  n: string;
  l?: string;
  a?: string;
  s?: string;
  i?: string;
  b?: string;
  r?: string;
  /** Public keys, joined by commas; undefined while the proxies differ about them. */
  k?: string;
  regdate?: number;
  /** What others' ratings of the person's posts and comments amount to. */
  reputation?: number;
  /** What the platform has made of the person, such as "moderator". */
  badges?: string[];
  /** Nobody but one proxy has told of it yet. */
  unconfirmed?: boolean;
  /** A text could be read with these keys and this number, which no proxy can bring about. */
  isProven?: boolean;
  /** What each proxy has said, while they differ about keys or number. */
  claims?: KeyClaim[];
}

/** What a person has signed, and the number that it has on the chain; the rest is what others make of it. */
const SIGNED = ["id", "n", "l", "a", "s", "i", "b", "r", "k"] as const;
type Signed = Pick<RawProfile, (typeof SIGNED)[number]>;
const signedPart = (profile: Signed) =>
  Object.fromEntries(SIGNED.map((field) => [field, profile[field] ?? ""])) as Signed;
/** Under these, exports of the older client have the same once more. No node does. */
const LONG_NAMES = ["name", "image", "about", "language", "site", "ref", "keys", "addresses", "adr"];
const TEXTS = ["n", "l", "a", "s", "i", "b", "r"] as const;
const print = (profile: Signed | null) => (profile ? JSON.stringify(signedPart(profile)) : "");
const printWithoutKeys = (profile: Signed | null) => print(profile && { ...profile, k: "" });

/** What is no profile is left out, so that it can't hide the others; and so is what nobody has asked for, however much it is. */
function readProfiles(answer: unknown[], addresses: string[]): Map<string, RawProfile> {
  const awaited = new Set(addresses);
  const profiles = new Map<string, RawProfile>();
  for (const profile of answer as (RawProfile | null)[])
    if (profile && awaited.delete(profile.address)) profiles.set(profile.address, withTexts(profile));
  return profiles;
}

function withTexts(profile: RawProfile): RawProfile {
  const { unconfirmed: _, isProven: __, claims: ___, ...clean } = profile;
  for (const name of LONG_NAMES) delete (clean as Record<string, unknown>)[name];
  for (const field of [...TEXTS, "k"] as const) if (typeof clean[field] !== "string") clean[field] = "";
  return clean;
}

interface Loading {
  /** There is something to go on with: a known person stays as they are while others are asked about a change. */
  usable: Promise<unknown>;
  settled: Promise<unknown>;
}

interface Batch {
  addresses: string[];
  /** Once the first proxy has answered: what else is asked about each address. */
  answered: Promise<(address: string) => { settling?: Promise<unknown>; isUsable: boolean }>;
}

type ProfileApi = Pick<Api, "rpc" | "rpcwide"> & { get: Pick<Api["get"], "proxies"> };

const BATCH_SIZE = 70;
/** Addresses asked for within this time go into one call. */
const BATCH_DELAY = 10;
/** For who is met for the first time: chats wait for that. The own profile is asked for once more before it is signed. */
const SHORT_PATIENCE_MS = 2000;

export class Profiles {
  readonly #api: ProfileApi;
  readonly #owner: () => string | null;
  #opened = new ProfileCache("");
  readonly #loading = new Map<string, Loading>();
  readonly #lateWord = new Map<string, Promise<void>>();
  #nextBatch?: Batch;

  constructor(api: ProfileApi, owner: () => string | null) {
    this.#api = api;
    this.#owner = owner;
  }

  /** Each account has its own. */
  get #cache(): ProfileCache {
    const owner = this.#owner() ?? "";
    if (this.#opened.owner !== owner) this.#open(owner);
    return this.#opened;
  }

  #open(owner: string): void {
    this.#opened = new ProfileCache(owner);
    this.#loading.clear(); // for another account
    this.#lateWord.clear();
    this.#nextBatch = undefined;
  }

  /**
   * Ends when the profiles are there; people without a profile have none. Fails when no node could be asked, unless an
   * older copy will do: `update` wants the node's own answer. The second parameter makes no difference here, since the
   * chat needs the keys that a light profile would lack.
   */
  async load(addresses: string[], _light = false, update = false): Promise<void> {
    const cache = this.#cache;
    if (!update) await cache.recall(addresses);
    const wanted = [...new Set(addresses)].filter((address) => address && (update || !cache.isFresh(address)));
    await Promise.all(
      wanted.map(async (address) => {
        const { usable, settled } = this.#loadOne(address);
        if (update) await settled;
        else await usable.catch((error) => cache.get(address) ?? Promise.reject(error));
      }),
    );
  }

  /** For a logout: the profiles tell whom somebody knows. */
  async forget(owner = this.#owner() ?? ""): Promise<void> {
    const former = this.#opened.owner === owner ? this.#opened : new ProfileCache(owner);
    if (former === this.#opened) this.#open("");
    await former.close();
  }

  /**
   * The own profile, for a record that replaces it: what stands there is signed once more. Null where there is none. Fails while
   * one proxy alone tells it, unless this device has known it before. The keys are missing where the proxies differ about them.
   */
  async toSign(owner: string): Promise<Confirmed<RawProfile> | null> {
    const cache = this.#cache;
    if (owner !== cache.owner) throw new Error("[hsdk] another account is active");
    await cache.recall([owner]);
    const said = (await this.#settle(cache, [owner])).map((list) => list.get(owner) ?? null);
    const known = cache.known(owner);
    if (known) return known as Confirmed<RawProfile>;
    const agreed = this.#hasWitnesses ? agreedBy(said, printWithoutKeys) : null;
    if (agreed === undefined) throw PROXIES_DISAGREE;
    return agreed && ({ ...agreed, k: undefined } as Confirmed<RawProfile>);
  }

  /** The profiles as they are now. All proxies are asked for the own one; fails while it stays unclear. */
  async latest(addresses: string[]): Promise<RawProfile[]> {
    const cache = this.#cache;
    await cache.recall(addresses);
    const asked = addresses.map((address) =>
      address === cache.owner ? this.#settle(cache, [address]) : this.#loadOne(address).settled,
    );
    await Promise.all(asked);
    if (addresses.some((address) => cache.unclear.has(address))) throw PROXIES_DISAGREE;
    return addresses.flatMap((address) => cache.get(address) ?? []);
  }

  /** For payments: the name that two proxies give. Those of old acquaintances are sure already. */
  async confirmedName(address: string): Promise<string | undefined> {
    const cache = this.#cache;
    await this.load([address]);
    if (!cache.get(address)?.unconfirmed) return cache.get(address)?.n;
    const names = (await this.#settle(cache, [address])).flatMap((list) => list.get(address)?.n ?? []);
    return this.#hasWitnesses ? agreedBy(names) : names[0];
  }

  /** These keys are used from now on. With the person's number, since a text has shown that both are true. */
  acceptKeys = (address: string, keys: string[], provenId?: number): Promise<void> =>
    this.#cache.keepKeys(address, keys.join(), provenId);

  /** What each proxy says of the person, while they differ about keys or number. */
  keyClaims = (address: string): KeyClaim[] => this.#cache.get(address)?.claims ?? [];

  /** What its owner publishes from this device needs no witness. */
  keep(address: string, published: object): void {
    const profile = this.#cache.get(address);
    if (profile?.id !== undefined) this.#cache.save(address, { ...profile, ...published, unconfirmed: undefined });
  }

  /** What is known serves until the next load, which asks a node. */
  expire = (address?: string): void => this.#cache.expire(address);

  /** Whether the account has met the person, on an earlier page too. */
  async hasMet(address: string): Promise<boolean> {
    const cache = this.#cache;
    await cache.recall([address]);
    return !!cache.get(address);
  }

  /** While a proxy that was too slow may still contradict what another has told of the address. */
  lateWord = (address: string): Promise<void> | undefined => this.#lateWord.get(address);

  /** While proxies are being asked about the address. */
  settling = (address: string): Promise<unknown> | undefined => this.#loading.get(address)?.settled;

  /** Each proxy tells something else. */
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
      unconfirmed: raw.unconfirmed,
      keys: raw.k?.split(",").filter(Boolean) ?? [],
      export: () => raw,
    };
  }

  #loadOne(address: string): Loading {
    const running = this.#loading.get(address);
    if (running) return running;
    const asked = this.#joinBatch(address).answered.then((about) => about(address));
    const usable = asked.then(({ settling, isUsable }) => (isUsable ? undefined : settling));
    const settled = asked.then(({ settling }) => settling);
    const loading = { usable, settled };
    this.#loading.set(address, loading);
    const end = () => this.#loading.get(address) === loading && this.#loading.delete(address);
    settled.then(end, end);
    usable.catch(() => {}); // whoever waits for the other one hears of it
    return loading;
  }

  #joinBatch(address: string): Batch {
    if (!this.#nextBatch || this.#nextBatch.addresses.length === BATCH_SIZE) {
      const addresses: string[] = [];
      this.#nextBatch = { addresses, answered: this.#loadBatch(addresses) };
    }
    this.#nextBatch.addresses.push(address);
    return this.#nextBatch;
  }

  async #loadBatch(addresses: string[]): Promise<Awaited<Batch["answered"]>> {
    const cache = this.#cache;
    await new Promise((resolve) => setTimeout(resolve, BATCH_DELAY));
    if (this.#nextBatch?.addresses === addresses) this.#nextBatch = undefined;
    const answer: unknown = await this.#api.rpc(nodeMethods.profiles, [addresses]);
    const named = Array.isArray(answer) ? readProfiles(answer, addresses) : undefined; // else the others are asked
    await cache.recall(addresses);
    const changed: string[] = [];
    const unsure: string[] = [];
    for (const address of addresses) {
      const profile = named?.get(address);
      const known = this.#known(cache, address, profile);
      if (!known && (!profile || address === cache.owner || this.#hasWitnesses)) {
        unsure.push(address);
        if (profile && address !== cache.owner && !cache.get(address)) cache.show(address, profile);
      } else if (!named || (profile && known && print(profile) !== print(known))) changed.push(address);
      else if (profile) cache.save(address, { ...profile, unconfirmed: known?.unconfirmed });
    }
    // one answer can't end that
    const isDisputed = unsure.some((address) => cache.get(address)?.claims || cache.unclear.has(address));
    const settling = [
      this.#settle(cache, changed, named),
      this.#settle(cache, unsure, named, isDisputed ? undefined : SHORT_PATIENCE_MS),
    ];
    return (address) => {
      const copy = cache.get(address);
      const hasOtherKeys = changed.includes(address) && copy?.k !== named?.get(address)?.k;
      const index = [changed, unsure].findIndex((asked) => asked.includes(address));
      return { settling: settling[index], isUsable: Boolean(copy?.n) && !hasOtherKeys };
    };
  }

  /** Gives what each proxy says. Where none answers any more, the first answer counts alone. */
  async #settle(
    cache: ProfileCache,
    addresses: string[],
    first?: Map<string, RawProfile>,
    patienceMs?: number,
  ): Promise<Map<string, RawProfile>[]> {
    if (!addresses.length) return [];
    const answersWithin = asking<unknown>(this.#api, nodeMethods.profiles, [addresses]);
    const asked = await answersWithin(patienceMs);
    if (patienceMs && asked.length < 2) this.#waitForOthers(cache, addresses, answersWithin());
    return this.#judge(cache, addresses, asked, first);
  }

  #waitForOthers(cache: ProfileCache, addresses: string[], answering: Promise<Answer<unknown>[]>): void {
    const heard = answering
      .then(async (asked) => void (asked.length > 1 && (await this.#judge(cache, addresses, asked))))
      .catch((error: unknown) => console.warn("[hsdk] a late answer was not heard:", error))
      .finally(() => addresses.forEach((address) => this.#lateWord.delete(address)));
    for (const address of addresses) this.#lateWord.set(address, heard);
  }

  async #judge(
    cache: ProfileCache,
    addresses: string[],
    asked: Answer<unknown>[],
    first?: Map<string, RawProfile>,
  ): Promise<Map<string, RawProfile>[]> {
    const answers = asked.flatMap(({ proxy, answer }) =>
      Array.isArray(answer) ? { proxy, answer: readProfiles(answer, addresses) } : [],
    );
    const lists = (await this.#countable(answers, cache.owner)).map(({ answer }) => answer);
    if (!lists.length && first) lists.push(first);
    if (!lists.length) throw new Error("[hsdk] no proxy answers");
    for (const address of addresses)
      this.#decide(
        cache,
        address,
        lists.map((list) => list.get(address) ?? null),
      );
    return lists;
  }

  /** Who has just registered, or edited the own profile, must not wait for a node that catches up. */
  async #countable(answers: Answer<Map<string, RawProfile>>[], owner: string) {
    const said = new Set(answers.map(({ answer }) => print(answer.get(owner) ?? null)));
    return said.size > 1 ? withoutThoseBehind(this.#api, owner, answers) : answers;
  }

  /**
   * Who is known stays the same until two proxies tell of the same change; while only one answers, the change waits. Who is new
   * needs two from the beginning, where two answer.
   */
  #decide(cache: ProfileCache, address: string, said: (RawProfile | null)[]): void {
    const named = said.find((profile) => profile !== null);
    const known = this.#known(cache, address, named, said.length > 1);
    const agreed = agreedBy(said, print);
    if (agreed) return cache.save(address, agreed);
    if (known) {
      if (!named) return;
      // they never change: one of the two proxies that have named them lies
      if (known.unconfirmed && known.k && named.k && named.k !== known.k)
        return this.#meet(cache, address, [known, named]);
      return cache.save(address, this.#withoutChange(known, named));
    }
    const copy = cache.get(address);
    if (said.length === 1 && this.#hasWitnesses && copy?.claims) return; // whoever is left may be the one that lied
    if (!named) return cache.drop(address);
    if (said.length === 1) return cache.save(address, { ...named, unconfirmed: this.#hasWitnesses });
    if (address !== cache.owner) return this.#meet(cache, address, said);
    const withoutKeys = agreedBy(said, printWithoutKeys); // the own ones are known without them
    if (withoutKeys) return cache.save(address, { ...withoutKeys, k: undefined, unconfirmed: true });
    const numbers = [...new Set(said.flatMap((profile) => profile?.id ?? []))];
    const proven = copy?.isProven ? copy.id : undefined;
    cache.doubt(address, {
      id: numbers.length === 1 ? numbers[0] : proven,
      isProven: proven !== undefined,
      claims: numbers.length > 1 ? numbers.map((id) => ({ id })) : undefined,
    });
  }

  /** Somebody of whom one proxy alone has told counts as known only as long as no other one answers. */
  #known(cache: ProfileCache, address: string, named?: RawProfile | null, hasOthers = this.#hasWitnesses) {
    const copy = cache.get(address);
    const isOpen =
      copy && address !== cache.owner && (copy.k === undefined || !copy.n || (hasOthers && copy.unconfirmed));
    return isOpen ? undefined : cache.known(address, named ?? undefined);
  }

  /**
   * Takes of somebody new what nobody contradicts. A proxy may not have heard of the person yet, or of their keys. If they name
   * different ones, the texts that the two have exchanged tell which are true.
   */
  #meet(cache: ProfileCache, address: string, said: (RawProfile | null)[]): void {
    const named = said.filter((profile) => profile !== null);
    const withKeys = named.filter(({ k }) => k);
    const claims = (withKeys.length ? withKeys : named).map(({ id, k }) => ({ id, k }));
    const isClear = claims.every(({ id, k }) => id === claims[0].id && k === claims[0].k);
    const copy = cache.get(address);
    const sure = isClear ? claims[0] : copy?.isProven ? { id: copy.id, k: copy.k, isProven: true } : { k: undefined };
    const open = isClear ? undefined : claims;
    const profile: RawProfile = { ...named[0], id: undefined, ...sure, unconfirmed: true, claims: open };
    for (const field of TEXTS) if (named.some((other) => other[field] !== profile[field])) profile[field] = "";
    cache.save(address, profile);
    if (!isClear || !profile.n) cache.expire(address);
  }

  get #hasWitnesses(): boolean {
    return this.#api.get.proxies().length > 1;
  }

  /** Keys come from the private key and never change, but may have been missing. */
  #withoutChange(known: RawProfile, named: RawProfile): RawProfile {
    if (!this.#hasWitnesses) return { ...named, id: known.id, k: known.k || named.k };
    console.warn("[hsdk] a proxy alone tells of another profile of", known.address);
    return {
      ...named,
      ...signedPart(known),
      k: known.k || named.k,
      unconfirmed: known.unconfirmed,
      isProven: known.isProven,
    };
  }
}
