/**
 * Accounts of this device that may read each other's private keys. Such a pack holds the keys enciphered under a random one,
 * and that one enciphered under the key of each member. Every tab and account shares the stored record.
 */
import { runExclusive } from "#entities/platform/queue/tabLocks";
import { makeid } from "#entities/platform/lib/random";
import { sitemessage } from "../../../toolkit/index";
import { toHex } from "../../cryptography/encodings";
import type { Platform } from "../../platform";
import { mergeEach, mergeParallelLists, type Merge } from "../../threeWayMerge";
import { readStored, mergeStored, writeStored } from "../../localStorage";

/** Three lists, each with an entry for each member. */
interface StoredPack {
  addresses: string[];
  /** The members' private keys, under the pack's key. */
  keys: string[];
  /** The pack's key, under the members' private keys. */
  aes: string[];
}

/** Never stored. */
interface OpenPack {
  addresses: string[];
  private: string[];
  aes: string[];
  _key: string;
}

interface Pool {
  /** Address to pack id: it follows from the packs. */
  map: Record<string, string>;
  packs: Record<string, StoredPack>;
}

type Code =
  "state" | "key" | "address" | "disabledcryptography" | "failedkeypair" | "hasinthispack" | "hasinanotherpack";
type Done<T> = (result?: T | null, code?: Code | "cipher") => void;

const KEY = "pool";
const joinPacks = mergeEach(mergeParallelLists("addresses", "keys", "aes"));
/** Without the map, which is made anew. */
const joinPools: Merge<Pool> = (mine, before, theirs) => {
  joinPacks(mine.packs, before?.packs, theirs.packs ?? {});
  return mine;
};
const emptyPool = (): Pool => ({ map: {}, packs: {} });
const ownEntry = <T>(table: Record<string, T>, name: string) => (Object.hasOwn(table, name) ? table[name] : undefined);

export class KeyPool {
  readonly #platform: Platform;
  current?: Pool;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => void (this.current = undefined);

  get = (): Pool => {
    if (this.current) return this.current;
    const pool = readStored(KEY, emptyPool());
    pool.map ??= {};
    pool.packs ??= {};
    return pool;
  };

  init = (done?: (pack?: StoredPack | null, id?: string) => void): void => {
    const address = this.#ownAddress();
    if (!address || "_Node" in globalThis) return done?.();
    void runExclusive(KEY, async () => {
      this.current = undefined;
      this.current = this.get(); // another tab may just have made the pack
      const known = this.getPack(address);
      if (known) return known;
      const pack = await this.#make();
      const id = makeid();
      this.current.packs[id] = pack;
      this.#write();
      return [pack, id] as const;
    }).then(
      ([pack, id]) => done?.(pack, id),
      (error: unknown) => {
        sitemessage(codeOf(error));
        done?.();
      },
    );
  };

  new = (done: Done<StoredPack>): void => answer(this.#make(), done);

  async #make(): Promise<StoredPack> {
    const address = this.#ownAddress();
    if (!address) throw "state";
    const privateKey = this.#ownKey();
    if (!privateKey) throw "key";
    const pack: OpenPack = { addresses: [], private: [], aes: [], _key: this.#ciphers.random.crypto() };
    return this.#close(await this.#append(pack, address, privateKey, pack._key));
  }

  push = (pack: OpenPack, address: string, privateKey: string, packKey: string, done?: Done<OpenPack>): void =>
    answer(this.#append(pack, address, privateKey, packKey), done);

  /** All or nothing: a list that is longer than the others would spoil the pack. */
  async #append(pack: OpenPack, address: string, privateKey: string, packKey: string): Promise<OpenPack> {
    const wrapped = await this.#encipher(packKey, privateKey);
    pack.addresses.push(address);
    pack.private.push(privateKey);
    pack.aes.push(wrapped);
    return pack;
  }

  export = (pack: OpenPack, done?: Done<StoredPack>): void => answer(this.#close(pack), done);

  async #close({ addresses, aes, private: keys, _key }: OpenPack): Promise<StoredPack> {
    const enciphered = await Promise.all(keys.map((key) => this.#encipher(key, _key)));
    return { addresses: [...addresses], keys: enciphered, aes: [...aes] };
  }

  expand = (pack: StoredPack, done?: Done<OpenPack>): void => answer(this.#open(pack), done);

  async #open({ addresses, aes, keys }: StoredPack): Promise<OpenPack> {
    const own = this.#ownAddress();
    if (!own) throw "state";
    const member = addresses.indexOf(own);
    if (member < 0) throw "address";
    if (this.#platform.cryptography.disabled) throw "disabledcryptography";
    const packKey = await this.#decipher(aes[member], this.#ownKey());
    const opened = await Promise.all(keys.map((key) => this.#decipher(key, packKey)));
    return { addresses: [...addresses], private: opened, aes: [...aes], _key: packKey };
  }

  dumpKey = (pack: StoredPack, address: string, done?: (key: string | null) => void): void =>
    this.expand(pack, (open) => done?.(open?.private[open.addresses.indexOf(address)] ?? null));

  /** The caller exports the grown pack, puts it in the place of the old one, and saves. */
  add = (pack: OpenPack, secret: string, done?: Done<OpenPack>): void => answer(this.#join(pack, secret), done);

  async #join(pack: OpenPack, secret: string): Promise<OpenPack> {
    const keyPair = this.#platform.app.user.keysPairFromPrivate(secret);
    if (!keyPair?.privateKey) throw "failedkeypair";
    const address = this.#platform.sdk.address.hvrasimple(keyPair.publicKey).address!;
    if (pack.addresses.includes(address)) throw "hasinthispack";
    // another tab may just have joined it
    const packs = Object.values(readStored(KEY, emptyPool()).packs ?? {});
    const former = packs.find(({ addresses }) => addresses.includes(address) && addresses.length > 1);
    if (former) throw former.addresses.includes(pack.addresses[0]) ? "hasinthispack" : "hasinanotherpack";
    await this.#append(pack, address, toHex(keyPair.privateKey), pack._key);
    return pack;
  }

  remove = (pack: StoredPack | OpenPack, address: string): boolean => {
    const member = pack.addresses.indexOf(address);
    if (member < 0) return false;
    const { private: open, keys } = pack as Partial<OpenPack & StoredPack>;
    for (const list of [pack.addresses, pack.aes, open, keys]) list?.splice(member, 1);
    delete this.get().map[address];
    return true;
  };

  getPack = (address: string): [pack: StoredPack, id: string] | undefined => {
    const { map, packs } = this.get();
    const id = ownEntry(map, address);
    const pack = id && ownEntry(packs, id);
    return pack ? [pack, id] : undefined;
  };

  /** The members' profiles. */
  info = ({ addresses }: Pick<StoredPack, "addresses">, done: Parameters<Platform["sdk"]["users"]["get"]>[1]): void =>
    void this.#platform.sdk.users.get(addresses, done, true);

  currentMap = (): void => {
    if (!this.current) return;
    const members = Object.entries(this.current.packs).flatMap(([id, { addresses }]) =>
      addresses.map((address) => [address, id]),
    );
    this.current.map = Object.fromEntries(members);
  };

  save = (): void => void runExclusive(KEY, async () => this.#write()).catch(untold);

  /** With what other tabs have changed meanwhile. */
  #write(): void {
    if (!this.#ownAddress() || !this.current) return;
    mergeStored(KEY, this.current, joinPools);
    this.#dropLeft();
    this.currentMap();
    try {
      writeStored(KEY, this.current, joinPools);
    } catch (error) {
      untold(error);
    }
  }

  /** Packs whose only member has joined another one. */
  #dropLeft(): void {
    const { packs } = this.current!;
    const joined = new Set(Object.values(packs).flatMap(({ addresses }) => (addresses.length > 1 ? addresses : [])));
    for (const [id, { addresses }] of Object.entries(packs))
      if (addresses.length === 1 && joined.has(addresses[0])) delete packs[id];
  }

  #ownAddress = (): string | undefined => this.#platform.sdk.address.hvra()?.address;
  #ownKey = (): string => toHex(this.#platform.app.user.private.value ?? new Uint8Array());

  get #ciphers() {
    return this.#platform.cryptography.api;
  }

  /** An empty answer is a failure: no key is empty. */
  #cipher(work: "encryption" | "decryption", text: string, key: string): Promise<string> {
    return new Promise((resolve, reject) =>
      this.#ciphers.aeswc[work](text, key, null, (result) => (result ? resolve(result) : reject("cipher"))),
    );
  }
  #encipher = (text: string, key: string) => this.#cipher("encryption", text, key);
  #decipher = (text: string, key: string) => this.#cipher("decryption", text, key);
}

const untold = (error: unknown) => console.warn("[corvel] key pool:", error);
const codeOf = (error: unknown) => (typeof error === "string" ? error : "cipher") as Code | "cipher";

const answer = <T>(work: Promise<T>, done?: Done<T>): void =>
  void work.then(
    (result) => done?.(result),
    (error: unknown) => done?.(null, codeOf(error)),
  );
