/** Loads profiles in batches, merges the answers of the proxies, and caches the result. */
import type { Transaction } from "#entities/platform/chain/index";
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
import { lookUpAtAllNodes } from "#entities/platform/queue/lookup";
import { transactionsSince } from "#entities/platform/queue/ownTransactions";
import { carries, isOfKind, VerifiedTransactions } from "#entities/platform/queue/verifiedTransactions";
import { mergeProfile, newestSigned, fingerprint, signedTextOf, TEXTS, type RawProfile } from "./mergeProfile";
import { ProfileCache } from "./profileCache";
import { unixTime } from "./shell";

export type { RawProfile };

/** Exports of the older client repeat the fields under these names. They are dropped. */
const LONG_NAMES = ["name", "image", "about", "language", "site", "ref", "keys", "addresses", "adr"];
/** Set by this device only, so they are dropped from answers. */
const LOCAL_FIELDS = ["unconfirmed", "isSigned"];

type List = Map<string, RawProfile>;

/** Skips invalid entries and profiles that were not requested. */
function readProfiles(answer: unknown, addresses: string[]): List {
  if (!Array.isArray(answer)) throw new Error("[hsdk] no list of profiles");
  const requested = new Set(addresses);
  const profiles: List = new Map();
  for (const profile of answer as (RawProfile | null)[])
    if (profile && requested.delete(profile.address)) profiles.set(profile.address, normalize(profile));
  return profiles;
}

function normalize(profile: RawProfile): RawProfile {
  const clean = { ...profile };
  for (const name of [...LONG_NAMES, ...LOCAL_FIELDS]) delete (clean as Record<string, unknown>)[name];
  for (const field of [...TEXTS, "k"] as const) if (typeof clean[field] !== "string") clean[field] = "";
  if (typeof clean.reputation !== "number") delete clean.reputation;
  return clean;
}

/**
 * Nodes may return nothing else for a deleted account. Its keys are still needed to decrypt old messages, so known ones
 * stay.
 */
function keepKeysOfDeleted(answer: RawProfile | null, known?: RawProfile): RawProfile | null {
  if (!answer?.deleted || !known) return answer;
  const { n, k, unconfirmed, isSigned } = known;
  return { ...answer, n: answer.n || (unconfirmed ? "" : n), k: answer.k || (unconfirmed && !isSigned ? "" : k) };
}

/** Whether the transaction has published this version of the profile. */
function hasPublished(transaction: Transaction, version: RawProfile): boolean {
  try {
    return carries(transaction, signedTextOf(version));
  } catch {
    return false; // a proxy has returned a malformed version
  }
}

const METHOD = "getuserprofile";
const isConfirmed = (profile?: RawProfile): boolean => !!profile && !profile.unconfirmed;
const BATCH_SIZE = 70;
/** Addresses that are requested within this time go into one call. */
const BATCH_DELAY_MS = 10;
/** Seconds. A pending edit blocks further ones no longer than this. */
const MAX_PENDING_SECONDS = 10 * 60;

export class Profiles {
  readonly #api: Proxies;
  readonly #owner: () => string | null;
  readonly #queue?: Actions;
  readonly #transactions: VerifiedTransactions;
  #activeCache?: ProfileCache;
  #fetch!: (address: string) => Promise<unknown>;
  #loading!: InflightDeduper;

  constructor(api: Proxies, owner: () => string | null, queue?: Actions) {
    this.#api = api;
    this.#owner = owner;
    this.#queue = queue;
    this.#transactions = new VerifiedTransactions(api);
  }

  /** Each account has its own cache. */
  get #cache(): ProfileCache {
    const owner = this.#owner() ?? "";
    return this.#activeCache?.owner === owner ? this.#activeCache : this.#openCache(owner);
  }

  #openCache(owner: string): ProfileCache {
    this.#activeCache?.end();
    const cache = (this.#activeCache = new ProfileCache(owner));
    this.#loading = new InflightDeduper();
    this.#fetch = batched(BATCH_DELAY_MS, (addresses) => this.#loadBatch(cache, addresses), BATCH_SIZE);
    return cache;
  }

  /** The newest edit of the user's own profile that is still in the action queue. */
  #pendingEdit(address: string): Action | undefined {
    const account = address === this.#owner() ? this.#queue?.getAccounts()[address] : undefined;
    return account?.getActions("userInfo", ({ isCurrent }) => isCurrent).at(-1);
  }

  /** The profile with its pending edit, if there is one. It has no hash until a node has the edit. */
  #editedProfile(address: string): RawProfile | undefined {
    const newest = this.#pendingEdit(address);
    return newest && { ...(newest.object.export() as RawProfile), address, hash: newest.transaction ?? undefined };
  }

  /**
   * Whether the cached profile is recent and has the user's pending edit: an earlier page may have closed before it could store the
   * edit.
   */
  #isFresh(cache: ProfileCache, address: string): boolean {
    const known = cache.get(address);
    const edited = this.#editedProfile(address);
    return cache.isFresh(address) && (!edited || fingerprint({ ...known, ...edited }) === fingerprint(known));
  }

  /**
   * Loads profiles into the cache. When no node responds, a cached profile is used, or with `update` this rejects. It
   * also rejects when there is none. The second parameter is ignored: a light profile would lack the keys, which the chat needs.
   */
  async load(addresses: string[], _light = false, update = false): Promise<void> {
    const cache = this.#cache;
    if (!update) await cache.recall(addresses);
    const wanted = [...new Set(addresses)].filter((address) => address && (update || !this.#isFresh(cache, address)));
    const useCached = (address: string) => (error: unknown) =>
      update || !cache.get(address) ? Promise.reject(error) : undefined;
    const loadOne = (address: string) => this.#loading.dedupe(address, () => this.#fetch(address));
    await Promise.all(wanted.map((address) => loadOne(address).catch(useCached(address))));
  }

  /** For a logout: the cache would reveal the contacts. */
  async forget(owner = this.#owner() ?? ""): Promise<void> {
    if (this.#activeCache?.owner === owner) this.#openCache("");
    await new ProfileCache(owner).clear();
  }

  /** The user's profile, to be edited and signed again. Null if there is none. Throws while the proxies disagree. */
  async loadVerified(owner: string): Promise<Verified<RawProfile> | null> {
    const cache = this.#cache;
    if (owner !== cache.owner) throw new Error("[hsdk] another account is active");
    await cache.recall([owner]);
    const fetchAll = () => this.#fetchFromAll(cache, [owner]);
    const [isChanged, first] = await Promise.all([this.#isChangedElsewhere(owner), fetchAll()]);
    const isOutdated = isChanged || !this.#isFresh(cache, owner); // changed by a new block or by another tab
    const answers = isOutdated ? await fetchAll() : first;
    const known = cache.get(owner);
    if (known ? known.unconfirmed : this.#hasOtherProxies && answers.length < 2) throw PROXIES_DISAGREE;
    return (known as Verified<RawProfile>) ?? null;
  }

  /**
   * Whether another device has changed the profile lately. Throws while such a change is in the mempool: no node
   * returns its texts yet, so the next edit would undo it.
   */
  async #isChangedElsewhere(owner: string): Promise<boolean> {
    const { timeDifference = 0 } = this.#queue?.app.platform ?? {};
    const { own } = await transactionsSince(
      this.#transactions,
      owner,
      unixTime() + timeDifference - MAX_PENDING_SECONDS,
      1,
    );
    this.#queue?.readOtherTabs();
    const sentHere = this.#queue?.getAccounts()[owner]?.getActions() ?? [];
    const changes = own
      .filter((transaction) => isOfKind(transaction, "userInfo"))
      .map((transaction) => transaction.getId());
    const others = changes.filter((id) => !sentHere.some(({ txid }) => txid === id));
    const found = await Promise.all(others.map((id) => lookUpAtAllNodes(this.#api, id, owner)));
    if (found.some(({ known, confirmed }) => known && !confirmed)) throw "actions_waitConfirmation";
    return others.length > 0;
  }

  /** The current profiles, from all proxies. */
  async latest(addresses: string[]): Promise<RawProfile[]> {
    const cache = this.#cache;
    await cache.recall(addresses);
    await this.#fetchFromAll(cache, addresses);
    return addresses.flatMap((address) => cache.get(address) ?? []).filter(({ id }) => id !== undefined);
  }

  /** For payments: the name that two proxies agree on, now or earlier. */
  async confirmedName(address: string): Promise<string | undefined> {
    const cache = this.#cache;
    await this.load([address]);
    if (!cache.get(address)?.unconfirmed) return cache.get(address)?.n;
    const names = (await this.#fetchFromAll(cache, [address])).flatMap((list) => list.get(address)?.n ?? []);
    return this.#hasOtherProxies ? quorumOf(names) : names[0];
  }

  /** Marks keys as trusted that an earlier version of the app has used. */
  async acceptKeys(address: string, keys: string[]): Promise<void> {
    const cache = this.#cache;
    await cache.recall([address]);
    const known = cache.get(address) ?? { address, n: "", unconfirmed: true };
    await cache.save(address, { ...known, k: keys.join(), isSigned: true });
  }

  /** Caches a profile that the user has published from this device. `hash` is the id of the transaction. */
  keep(address: string, published: object, hash?: string): void {
    if (address !== this.#cache.owner) return; // another account is active by now
    const known = this.#cache.get(address) ?? { address, n: "" };
    void this.#cache.save(address, { ...known, ...published, hash, unconfirmed: false, isSigned: true });
  }

  /** Makes the next load request the profile again; without an address, all profiles. */
  expire = (address?: string): void => this.#cache.expire(address);

  /** Whether the account has ever loaded the profile of the person. */
  async isCached(address: string): Promise<boolean> {
    const cache = this.#cache;
    await cache.recall([address]);
    return !!cache.get(address);
  }

  /** Whether this is the user's address and the proxies disagree on its name. */
  isNameDisputed = (address: string): boolean => address === this.#cache.owner && this.#cache.get(address)?.n === "";

  getRawProfile = (address: string): RawProfile | undefined => this.#cache.get(address);

  /** Called by pages of the older client. */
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

  /** One proxy is enough to confirm a known profile. For new and changed ones, all proxies are asked. */
  async #loadBatch(cache: ProfileCache, addresses: string[]): Promise<() => undefined> {
    await cache.recall(addresses);
    const confirmed = addresses.filter((address) => isConfirmed(cache.get(address)) && !this.#editedProfile(address));
    const loaded = confirmed.length
      ? await askAny(this.#api, METHOD, [confirmed], (answer) => readProfiles(answer, confirmed))
      : undefined;
    /** Refreshes a cached profile if the proxy has returned the same one. Returns whether it has. */
    const refreshUnchanged = (address: string) => {
      const known = cache.get(address);
      const one = loaded?.get(address);
      if (!known || one?.id === undefined || fingerprint(one) !== fingerprint(known) || !one.deleted !== !known.deleted)
        return false;
      void cache.save(address, { ...one, unconfirmed: known.unconfirmed, isSigned: known.isSigned });
      return true;
    };
    const changed = addresses.filter((address) => !refreshUnchanged(address));
    if (changed.length) await this.#fetchFromAll(cache, changed);
    return () => undefined;
  }

  /** Merges the profiles of all proxies into the cache. Returns the answer of each. */
  async #fetchFromAll(cache: ProfileCache, addresses: string[]): Promise<List[]> {
    const answers = await askAll(this.#api, METHOD, [addresses], cache.owner);
    if (!answers.length) answers.push(await this.#api.rpc(METHOD, [addresses])); // throws the reason
    const lists = answers.flatMap((answer) => (Array.isArray(answer) ? readProfiles(answer, addresses) : []));
    if (!lists.length) throw new Error("[hsdk] no list of profiles");
    await Promise.all(addresses.map((address) => this.#merge(cache, address, lists)));
    return lists;
  }

  async #merge(cache: ProfileCache, address: string, lists: List[]): Promise<void> {
    const pending = this.#pendingEdit(address);
    if (!pending?.transaction) await pending?.stopIfSuperseded();
    const known = cache.get(address);
    const answers = lists.map((list) => keepKeysOfDeleted(list.get(address) ?? null, known));
    const isOwn = address === cache.owner;
    const agreed = quorumOf(answers, fingerprint);
    const edited = known && this.#editedProfile(address);
    const isSignatureNeeded = !agreed || edited || (known?.isSigned && fingerprint(known) !== fingerprint(agreed));
    let signed = edited?.hash ? undefined : edited; // no node has it yet, so it is the newest
    if (!signed && isSignatureNeeded) signed = await this.#newestSigned(edited ?? known, answers, isOwn);
    const merged = mergeProfile(known, answers, { signed, isOwn, hasOtherProxies: this.#hasOtherProxies });
    // the person is new, or made up by one of the proxies
    const isDisputed = merged?.n && merged.unconfirmed && answers.includes(null);
    const isNameStolen = isDisputed && (await this.#isNameTaken(merged));
    if (cache.get(address) !== known) return this.#merge(cache, address, lists); // edited meanwhile
    await cache.save(address, isNameStolen ? { ...merged, n: "" } : merged);
  }

  async #isNameTaken({ address, n }: RawProfile): Promise<boolean> {
    const owners = await askAll(this.#api, "getuseraddress", [n.trim()]);
    return owners.some((owner) => readAddress(owner) && readAddress(owner) !== address);
  }

  async #newestSigned(known: RawProfile | undefined, answers: (RawProfile | null)[], isOwn: boolean) {
    const versions = [known, ...answers].filter((one) => !!one);
    if (answers.some((one) => one?.hash)) return newestSigned(this.#transactions, versions);
    if (!isOwn || !versions.length) return undefined;
    const { own } = await transactionsSince(this.#transactions, versions[0].address); // these nodes return no transaction id
    return own.flatMap((transaction) => versions.find((one) => hasPublished(transaction, one)) ?? [])[0];
  }

  get #hasOtherProxies(): boolean {
    return this.#api.get.proxies().length > 1;
  }
}
