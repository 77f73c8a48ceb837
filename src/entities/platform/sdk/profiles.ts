/** Loads profiles, many with one call, and hands them out. */
import { batched } from "../lib/batch.ts";
import { askAny } from "../node/askAny.ts";
import { withoutThoseBehind } from "../node/behind.ts";
import type { Api } from "../node/index.ts";
import { agreedBy, asking, PROXIES_DISAGREE, type Answer, type Confirmed } from "../node/witnesses.ts";
import { believe, print, TEXTS, type KeyClaim, type RawProfile } from "./believe.ts";
import { ProvenOutputs } from "../queue/provenOutputs.ts";
import { findSignedSince } from "../queue/signedSince.ts";
import { UserInfo } from "../records/userInfo.ts";
import { ProfileCache } from "./profileCache.ts";
import { unixTime } from "./shell.ts";

export type { KeyClaim, RawProfile };

/** Under these, exports of the older client have the same once more. No node does. */
const LONG_NAMES = ["name", "image", "about", "language", "site", "ref", "keys", "addresses", "adr"];

/** This device's own notes about a profile: no node has a say in them. */
const OWN_FIELDS = ["unconfirmed", "isProven", "claims", "disputed", "sureAt", "editedAt"];

/** What is no profile is left out, so that it can't hide the others; and so is what nobody has asked for, however much it is. */
function readProfiles(answer: unknown, addresses: string[]): Map<string, RawProfile> {
  if (!Array.isArray(answer)) throw new Error("[hsdk] no list of profiles");
  const awaited = new Set(addresses);
  const profiles = new Map<string, RawProfile>();
  for (const profile of answer as (RawProfile | null)[])
    if (profile && awaited.delete(profile.address)) profiles.set(profile.address, withTexts(profile));
  return profiles;
}

/** What the account has signed to publish that. */
function signedWords(profile: RawProfile): string {
  const record = new UserInfo();
  try {
    record.import(profile);
  } catch {
    return ""; // no list of addresses
  }
  return record.serialize();
}

function withTexts(profile: RawProfile): RawProfile {
  const clean = { ...profile };
  for (const name of [...LONG_NAMES, ...OWN_FIELDS]) delete (clean as Record<string, unknown>)[name];
  for (const field of [...TEXTS, "k"] as const) if (typeof clean[field] !== "string") clean[field] = "";
  if (typeof clean.reputation !== "number") delete clean.reputation;
  return clean;
}

interface Loading {
  /** There is something to go on with: a known person stays as they are while others are asked about a change. */
  usable: Promise<unknown>;
  settled: Promise<unknown>;
}

interface FirstAnswer {
  settling?: Promise<unknown>;
}

type ProfileApi = Pick<Api, "rpc" | "rpcwide"> & { get: Pick<Api["get"], "proxies"> };

const BATCH_SIZE = 70;
/** Addresses asked for within this time go into one call. */
const BATCH_DELAY = 10;
/** For who is met for the first time: chats wait for that. The own profile is asked for once more before it is signed. */
const SHORT_PATIENCE_MS = 2000;
/** Seconds in which both nodes have a block with what was published: until then they may agree on what it replaces. */
const TAKES = 3600;

export class Profiles {
  readonly #api: ProfileApi;
  readonly #owner: () => string | null;
  readonly #proven: ProvenOutputs;
  #opened?: ProfileCache;
  #ask!: (address: string) => Promise<FirstAnswer>;
  readonly #loading = new Map<string, Loading>();
  readonly #lateWord = new Map<string, Promise<void>>();

  constructor(api: ProfileApi, owner: () => string | null) {
    this.#api = api;
    this.#owner = owner;
    this.#proven = new ProvenOutputs(api);
  }

  /** Each account has its own. */
  get #cache(): ProfileCache {
    const owner = this.#owner() ?? "";
    return this.#opened?.owner === owner ? this.#opened : this.#open(owner);
  }

  #open(owner: string): ProfileCache {
    this.#opened?.end();
    const cache = (this.#opened = new ProfileCache(owner));
    this.#loading.clear(); // for another account
    this.#lateWord.clear();
    this.#ask = batched(BATCH_DELAY, (addresses) => this.#loadBatch(cache, addresses), BATCH_SIZE);
    return cache;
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
    if (this.#opened?.owner === owner) this.#open("");
    await new ProfileCache(owner).clear();
  }

  /**
   * The own profile, for a record that replaces it: what stands there is signed once more. Null where there is none. Fails while
   * one proxy alone tells it, unless this device has known it before. The keys are missing where the proxies differ about them.
   */
  async toSign(owner: string): Promise<Confirmed<RawProfile> | null> {
    const cache = this.#cache;
    if (owner !== cache.owner) throw new Error("[hsdk] another account is active");
    await cache.recall([owner]);
    const said = await this.#settle(cache, [owner]);
    const known = cache.get(owner);
    if (known ? known.unconfirmed : this.#hasOthers && said.length < 2) throw PROXIES_DISAGREE;
    return (known as Confirmed<RawProfile>) ?? null;
  }

  /** The profiles as they are now. All proxies are asked for the own one; fails while it stays unclear. */
  async latest(addresses: string[]): Promise<RawProfile[]> {
    const cache = this.#cache;
    await cache.recall(addresses);
    const asked = addresses.map((address) =>
      address === cache.owner ? this.#settle(cache, [address]) : this.#loadOne(address).settled,
    );
    await Promise.all(asked);
    if (addresses.some(this.isUnclear)) throw PROXIES_DISAGREE;
    const profiles = addresses.flatMap((address) => cache.get(address) ?? []);
    return profiles.filter(({ id, claims }) => id !== undefined || claims); // without a number, the chain has none yet
  }

  /** For payments: the name that two proxies give. Those of old acquaintances are sure already. */
  async confirmedName(address: string): Promise<string | undefined> {
    const cache = this.#cache;
    await this.load([address]);
    if (!cache.get(address)?.unconfirmed) return cache.get(address)?.n;
    const names = (await this.#settle(cache, [address])).flatMap((list) => list.get(address)?.n ?? []);
    return this.#hasOthers ? agreedBy(names) : names[0];
  }

  /** These keys are used from now on, whatever a proxy says. With the person's number, where a text has shown that too. */
  async acceptKeys(address: string, keys: string[], provenId?: number): Promise<void> {
    const cache = this.#cache;
    await cache.recall([address]);
    const known = cache.get(address) ?? { address, n: "", unconfirmed: true };
    await cache.save(address, { ...known, k: keys.join(), id: provenId ?? known.id, isProven: true });
  }

  /** A text has shown that these keys, which one proxy alone has named, are not the person's. */
  async doubtKeys(address: string): Promise<void> {
    const known = this.#cache.get(address);
    if (known?.unconfirmed && !known.isProven && !known.claims)
      await this.#cache.save(address, { ...known, k: undefined, claims: [{ id: known.id, k: known.k }] });
  }

  /** What each proxy says of the person, while they differ about keys or number. */
  keyClaims = (address: string): KeyClaim[] => this.#cache.get(address)?.claims ?? [];

  /** What its owner publishes from this device needs no witness. */
  keep(address: string, published: object): void {
    if (address !== this.#cache.owner) return; // it has left meanwhile
    const known = this.#cache.get(address) ?? { address, n: "" };
    const now = unixTime();
    void this.#cache.save(address, {
      ...known,
      ...published,
      unconfirmed: false,
      claims: undefined,
      sureAt: now,
      editedAt: now,
    });
  }

  /** The next load asks the proxies, and waits for them. */
  expire = (address?: string): void => this.#cache.expire(address);

  /** Whether the account has met the person, on an earlier page too. */
  async hasMet(address: string): Promise<boolean> {
    const cache = this.#cache;
    await cache.recall([address]);
    return !!cache.get(address);
  }

  /** Ends when the proxies have been asked about people whom one of them has told of. Gives those about whom they were. */
  async compare(addresses: string[]): Promise<string[]> {
    const open = addresses.filter((address) => this.#loading.has(address));
    await Promise.allSettled(open.map((address) => this.#loading.get(address)?.settled));
    return open;
  }

  /** Waits for proxies that were too slow to say whether what others tell of these people is true. False when there are none. */
  async hearLateWord(addresses: string[]): Promise<boolean> {
    const late = addresses.flatMap((address) => this.#lateWord.get(address) ?? []);
    await Promise.all(late);
    return late.length > 0;
  }

  /** Calls back each time that more proxies have been heard about people whom one of them has told of. */
  async follow(addresses: string[], onNews: () => unknown): Promise<void> {
    if ((await this.compare(addresses)).length) onNews();
    if (await this.hearLateWord(addresses)) onNews();
  }

  /** Each proxy tells something else of the own profile. */
  isUnclear = (address: string): boolean => address === this.#cache.owner && this.#cache.get(address)?.n === "";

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
    const cache = this.#cache;
    const answered = this.#ask(address);
    const settled = answered.then(({ settling }) => settling);
    const usable = answered.then(() => (cache.serves(address) ? undefined : settled));
    const loading = { usable, settled };
    this.#loading.set(address, loading);
    const end = () => this.#loading.get(address) === loading && this.#loading.delete(address);
    settled.then(end, end);
    usable.catch(() => {}); // whoever waits for the other one hears of it
    return loading;
  }

  /** Ends once the first proxy has answered. Gives what is waited for where the others are asked, too. */
  async #loadBatch(cache: ProfileCache, addresses: string[]): Promise<(address: string) => FirstAnswer> {
    const read = (answer: unknown) => readProfiles(answer, addresses);
    const named = await askAny(this.#api, "getuserprofile", [addresses], read);
    await cache.recall(addresses);
    const isDisputed = addresses.some((address) => cache.get(address)?.claims || this.isUnclear(address));
    const open = addresses.filter((address) => {
      const known = cache.get(address);
      const profile = named.get(address);
      const isNews = !known || known.unconfirmed || known.claims || (profile && print(profile) !== print(known));
      const isOpen = isNews && this.#hasOthers;
      if (!isOpen) this.#learn(cache, address, [profile ?? null]);
      else if (profile && !known && address !== cache.owner)
        void cache.save(address, { ...profile, k: undefined, unconfirmed: true }); // serves while others are asked
      return isOpen;
    });
    const settling = this.#settle(cache, open, named, isDisputed ? undefined : SHORT_PATIENCE_MS);
    return (address) => (open.includes(address) ? { settling } : {});
  }

  /** Gives what each proxy says. Where none answers any more, the first answer counts alone. */
  async #settle(
    cache: ProfileCache,
    addresses: string[],
    first?: Map<string, RawProfile>,
    patienceMs?: number,
  ): Promise<Map<string, RawProfile>[]> {
    if (!addresses.length) return [];
    const answersWithin = asking<unknown>(this.#api, "getuserprofile", [addresses]);
    const asked = await answersWithin(patienceMs);
    if (patienceMs && asked.length < 2) this.#waitForOthers(cache, addresses, answersWithin());
    return this.#hear(cache, addresses, asked, first);
  }

  #waitForOthers(cache: ProfileCache, addresses: string[], answering: Promise<Answer<unknown>[]>): void {
    const heard = answering
      .then(async (asked) => void (asked.length > 1 && (await this.#hear(cache, addresses, asked))))
      .catch((error: unknown) => console.warn("[hsdk] a late answer was not heard:", error))
      .finally(() => addresses.forEach((address) => this.#lateWord.delete(address)));
    for (const address of addresses) this.#lateWord.set(address, heard);
  }

  async #hear(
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
    for (const address of addresses) {
      const said = lists.map((list) => list.get(address) ?? null);
      if (address === cache.owner) await this.#learnOwn(cache, address, said);
      else this.#learn(cache, address, said);
    }
    return lists;
  }

  /** Words that the account itself has signed since this device was sure need no second witness, and only they undo a fresh edit. */
  async #learnOwn(cache: ProfileCache, address: string, said: (RawProfile | null)[]): Promise<void> {
    const known = cache.get(address);
    const others = said.filter((one) => one !== null).filter((one) => known && signedWords(one) !== signedWords(known));
    if (known?.id !== undefined && known.sureAt && others.length) {
      const versions = [known, ...others];
      const signed = await findSignedSince(this.#api, this.#proven, address, known.sureAt, async (txid) => {
        const isThat = versions.map((one) => this.#proven.isWrittenBy(txid, address, signedWords(one)));
        return versions[(await Promise.all(isThat)).indexOf(true)];
      });
      if (cache.get(address) !== known) return this.#learnOwn(cache, address, said); // edited meanwhile
      if (signed && signed.found !== known) return this.#learn(cache, address, [signed.found, signed.found], signed.at);
      if (unixTime() - (known.editedAt ?? 0) < TAKES) return this.#learn(cache, address, [known, known]);
    }
    this.#learn(cache, address, said, agreedBy(said, print) ? unixTime() - TAKES : undefined);
  }

  /** Who has just registered, or edited a profile, must not wait for a node that catches up. */
  async #countable(answers: Answer<Map<string, RawProfile>>[], owner: string) {
    const said = new Set(answers.map(({ answer }) => [...answer.values()].map(print).toSorted().join()));
    return said.size > 1 ? withoutThoseBehind(this.#api, owner, answers) : answers;
  }

  #learn(cache: ProfileCache, address: string, said: (RawProfile | null)[], sureAt?: number): void {
    const known = cache.get(address);
    const believed = believe(known, said, { isOwn: address === cache.owner, hasOthers: this.#hasOthers });
    void cache.save(address, believed && { ...believed, sureAt: sureAt ?? known?.sureAt });
  }

  get #hasOthers(): boolean {
    return this.#api.get.proxies().length > 1;
  }
}
