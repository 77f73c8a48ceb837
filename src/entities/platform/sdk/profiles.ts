/** Loads profiles, many with one call, and hands them out. */
import { batched } from "#entities/platform/lib/batch";
import { InflightDeduper } from "#entities/platform/profiles/inflightDeduper";
import {
  quorumOf,
  askAll,
  askAny,
  PROXIES_DISAGREE,
  type Verified,
  type Proxies,
} from "#entities/platform/node/quorum";
import { readAddress } from "#entities/platform/nodeFields";
import type { Action, Actions } from "#entities/platform/queue/index";
import { lookUpWide } from "#entities/platform/queue/lookup";
import { transactionsSince } from "#entities/platform/queue/ownTransactions";
import { carries, isOfKind, VerifiedTransactions } from "#entities/platform/queue/verifiedTransactions";
import { mergeProfile, newestSigned, print, signedWords, TEXTS, type RawProfile } from "./mergeProfile";
import { ProfileCache } from "./profileCache";
import { unixTime } from "./shell";

export type { RawProfile };

/** Under these, exports of the older client have the same once more. No node does. */
const LONG_NAMES = ["name", "image", "about", "language", "site", "ref", "keys", "addresses", "adr"];
/** This device's own notes about a profile: no node has a say in them. */
const OWN_FIELDS = ["unconfirmed", "isSigned"];

type List = Map<string, RawProfile>;

/** What is no profile is left out, so that it can't hide the others; and so is what nobody has asked for, however much it is. */
function readProfiles(answer: unknown, addresses: string[]): List {
  if (!Array.isArray(answer)) throw new Error("[hsdk] no list of profiles");
  const awaited = new Set(addresses);
  const profiles: List = new Map();
  for (const profile of answer as (RawProfile | null)[])
    if (profile && awaited.delete(profile.address)) profiles.set(profile.address, withTexts(profile));
  return profiles;
}

function withTexts(profile: RawProfile): RawProfile {
  const clean = { ...profile };
  for (const name of [...LONG_NAMES, ...OWN_FIELDS]) delete (clean as Record<string, unknown>)[name];
  for (const field of [...TEXTS, "k"] as const) if (typeof clean[field] !== "string") clean[field] = "";
  if (typeof clean.reputation !== "number") delete clean.reputation;
  return clean;
}

/** Of a deleted account, nodes may tell no more than that. Its keys are still needed to read what was said: what was sure stays. */
function withKnown(told: RawProfile | null, known?: RawProfile): RawProfile | null {
  if (!told?.deleted || !known) return told;
  const { n, k, unconfirmed, isSigned } = known;
  return { ...told, n: told.n || (unconfirmed ? "" : n), k: told.k || (unconfirmed && !isSigned ? "" : k) };
}

const METHOD = "getuserprofile";
const isSure = (profile?: RawProfile): boolean => !!profile && !profile.unconfirmed;
const BATCH_SIZE = 70;
/** Addresses asked for within this time go into one call. */
const BATCH_DELAY = 10;
/** Seconds. What no block has taken by then keeps nobody from changing the profile. */
const BLOCK_WITHIN = 10 * 60;

export class Profiles {
  readonly #api: Proxies;
  readonly #owner: () => string | null;
  readonly #queue?: Actions;
  readonly #proven: VerifiedTransactions;
  #opened?: ProfileCache;
  #ask!: (address: string) => Promise<unknown>;
  #loading!: InflightDeduper;

  constructor(api: Proxies, owner: () => string | null, queue?: Actions) {
    this.#api = api;
    this.#owner = owner;
    this.#queue = queue;
    this.#proven = new VerifiedTransactions(api);
  }

  /** Each account has its own. */
  get #cache(): ProfileCache {
    const owner = this.#owner() ?? "";
    return this.#opened?.owner === owner ? this.#opened : this.#open(owner);
  }

  #open(owner: string): ProfileCache {
    this.#opened?.end();
    const cache = (this.#opened = new ProfileCache(owner));
    this.#loading = new InflightDeduper();
    this.#ask = batched(BATCH_DELAY, (addresses) => this.#loadBatch(cache, addresses), BATCH_SIZE);
    return cache;
  }

  /** The active account's own change that is on its way from this device. */
  #ownChange(address: string): Action | undefined {
    const account = address === this.#owner() ? this.#queue?.getAccounts()[address] : undefined;
    return account?.getActions("userInfo", ({ isCurrent }) => isCurrent).at(-1);
  }

  /** What its owner has published from this device, and no block has yet. Without a hash, no node has it either. */
  #queued(address: string): RawProfile | undefined {
    const newest = this.#ownChange(address);
    return newest && { ...(newest.object.export() as RawProfile), address, hash: newest.transaction ?? undefined };
  }

  /** An earlier page may have closed before it could note what it published. */
  #isFresh(cache: ProfileCache, address: string): boolean {
    const known = cache.get(address);
    const queued = this.#queued(address);
    return cache.isFresh(address) && (!queued || print({ ...known, ...queued }) === print(known));
  }

  /**
   * Ends when the profiles are there; people without a profile have none. Fails when no node could be asked, unless an
   * older copy will do: `update` wants the node's own answer. The second parameter makes no difference here, since the
   * chat needs the keys that a light profile would lack.
   */
  async load(addresses: string[], _light = false, update = false): Promise<void> {
    const cache = this.#cache;
    if (!update) await cache.recall(addresses);
    const wanted = [...new Set(addresses)].filter((address) => address && (update || !this.#isFresh(cache, address)));
    const useOlder = (address: string) => (error: unknown) =>
      update || !cache.get(address) ? Promise.reject(error) : undefined;
    const loadOne = (address: string) => this.#loading.dedupe(address, () => this.#ask(address));
    await Promise.all(wanted.map((address) => loadOne(address).catch(useOlder(address))));
  }

  /** For a logout: the profiles tell whom somebody knows. */
  async forget(owner = this.#owner() ?? ""): Promise<void> {
    if (this.#opened?.owner === owner) this.#open("");
    await new ProfileCache(owner).clear();
  }

  /**
   * The own profile, for a record that replaces it: what stands there is signed once more. Null where there is none.
   */
  async toSign(owner: string): Promise<Verified<RawProfile> | null> {
    const cache = this.#cache;
    if (owner !== cache.owner) throw new Error("[hsdk] another account is active");
    await cache.recall([owner]);
    const hear = () => this.#hear(cache, [owner]);
    const [isChanged, heard] = await Promise.all([this.#isChangedElsewhere(owner), hear()]);
    const isOutdated = isChanged || !this.#isFresh(cache, owner); // by a block that has come meanwhile, or by another tab
    const said = isOutdated ? await hear() : heard;
    const known = cache.get(owner);
    if (known ? known.unconfirmed : this.#hasOthers && said.length < 2) throw PROXIES_DISAGREE;
    return (known as Verified<RawProfile>) ?? null;
  }

  /**
   * Whether it was lately. Fails while a change waits for a block: no node tells its words yet, and a record without them would undo it.
   */
  async #isChangedElsewhere(owner: string): Promise<boolean> {
    const { timeDifference = 0 } = this.#queue?.app.platform ?? {};
    const { own } = await transactionsSince(this.#proven, owner, unixTime() + timeDifference - BLOCK_WITHIN, 1);
    this.#queue?.readOtherTabs();
    const sentHere = this.#queue?.getAccounts()[owner]?.getActions() ?? [];
    const changes = own.filter((made) => isOfKind(made, "userInfo")).map((made) => made.getId());
    const others = changes.filter((id) => !sentHere.some(({ txid }) => txid === id));
    const found = await Promise.all(others.map((id) => lookUpWide(this.#api, id, owner)));
    if (found.some(({ known, confirmed }) => known && !confirmed)) throw "actions_waitConfirmation";
    return others.length > 0;
  }

  /** The profiles that are on the chain now. */
  async latest(addresses: string[]): Promise<RawProfile[]> {
    const cache = this.#cache;
    await cache.recall(addresses);
    await this.#hear(cache, addresses);
    return addresses.flatMap((address) => cache.get(address) ?? []).filter(({ id }) => id !== undefined);
  }

  /** For payments: the name that two proxies give. Those of old acquaintances are sure already. */
  async confirmedName(address: string): Promise<string | undefined> {
    const cache = this.#cache;
    await this.load([address]);
    if (!cache.get(address)?.unconfirmed) return cache.get(address)?.n;
    const names = (await this.#hear(cache, [address])).flatMap((list) => list.get(address)?.n ?? []);
    return this.#hasOthers ? quorumOf(names) : names[0];
  }

  /** An earlier version has used these keys: they stay in use. */
  async acceptKeys(address: string, keys: string[]): Promise<void> {
    const cache = this.#cache;
    await cache.recall([address]);
    const known = cache.get(address) ?? { address, n: "", unconfirmed: true };
    await cache.save(address, { ...known, k: keys.join(), isSigned: true });
  }

  /** What its owner publishes from this device, with that transaction. */
  keep(address: string, published: object, hash?: string): void {
    if (address !== this.#cache.owner) return; // it has left meanwhile
    const known = this.#cache.get(address) ?? { address, n: "" };
    void this.#cache.save(address, { ...known, ...published, hash, unconfirmed: false, isSigned: true });
  }

  /** The next load asks the proxies. */
  expire = (address?: string): void => this.#cache.expire(address);

  /** Whether the account has met the person, on an earlier page too. */
  async hasMet(address: string): Promise<boolean> {
    const cache = this.#cache;
    await cache.recall([address]);
    return !!cache.get(address);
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

  /** Who is known and unchanged needs one proxy's word; about others all are asked. */
  async #loadBatch(cache: ProfileCache, addresses: string[]): Promise<() => undefined> {
    await cache.recall(addresses);
    const sure = addresses.filter((address) => isSure(cache.get(address)) && !this.#queued(address));
    const told = sure.length
      ? await askAny(this.#api, METHOD, [sure], (answer) => readProfiles(answer, sure))
      : undefined;
    const isUnchanged = (address: string) => {
      const known = cache.get(address);
      const one = told?.get(address);
      if (!known || one?.id === undefined || print(one) !== print(known) || !one.deleted !== !known.deleted)
        return false;
      void cache.save(address, { ...one, unconfirmed: known.unconfirmed, isSigned: known.isSigned });
      return true;
    };
    const open = addresses.filter((address) => !isUnchanged(address));
    if (open.length) await this.#hear(cache, open);
    return () => undefined;
  }

  /** Gives what each proxy says. */
  async #hear(cache: ProfileCache, addresses: string[]): Promise<List[]> {
    const answers = await askAll(this.#api, METHOD, [addresses], cache.owner);
    if (!answers.length) answers.push(await this.#api.rpc(METHOD, [addresses])); // tells why
    const lists = answers.flatMap((answer) => (Array.isArray(answer) ? readProfiles(answer, addresses) : []));
    if (!lists.length) throw new Error("[hsdk] no list of profiles");
    await Promise.all(addresses.map((address) => this.#learn(cache, address, lists)));
    return lists;
  }

  async #learn(cache: ProfileCache, address: string, lists: List[]): Promise<void> {
    const change = this.#ownChange(address);
    if (!change?.transaction) await change?.stopIfSuperseded();
    const known = cache.get(address);
    const said = lists.map((list) => withKnown(list.get(address) ?? null, known));
    const isOwn = address === cache.owner;
    const agreed = quorumOf(said, print);
    const queued = known && this.#queued(address);
    const isClear = agreed && !queued && !(known?.isSigned && print(known) !== print(agreed));
    let signed = queued?.hash ? undefined : queued; // no node has it: it is the newest
    if (!signed && !isClear) signed = await this.#newestSigned(queued ?? known, said, isOwn);
    const believed = mergeProfile(known, said, { signed, isOwn, hasOthers: this.#hasOthers });
    // whom one proxy doesn't know is new, or made up by the other
    const isInDoubt = believed?.n && believed.unconfirmed && said.includes(null);
    const isOther = isInDoubt && (await this.#isOthersName(believed));
    if (cache.get(address) !== known) return this.#learn(cache, address, lists); // edited meanwhile
    await cache.save(address, isOther ? { ...believed, n: "" } : believed);
  }

  async #isOthersName({ address, n }: RawProfile): Promise<boolean> {
    const owners = await askAll(this.#api, "getuseraddress", [n.trim()]);
    return owners.some((owner) => readAddress(owner) && readAddress(owner) !== address);
  }

  async #newestSigned(known: RawProfile | undefined, said: (RawProfile | null)[], isOwn: boolean) {
    const versions = [known, ...said].filter((one) => !!one);
    if (said.some((one) => one?.hash)) return newestSigned(this.#proven, versions);
    if (!isOwn || !versions.length) return undefined;
    const { own } = await transactionsSince(this.#proven, versions[0].address); // this node names no transaction
    return own.flatMap((made) => versions.find((one) => carries(made, signedWords(one))) ?? [])[0];
  }

  get #hasOthers(): boolean {
    return this.#api.get.proxies().length > 1;
  }
}
