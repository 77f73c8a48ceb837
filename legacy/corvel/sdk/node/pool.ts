/**
 * Groups of accounts on this device that share their private keys, called packs. A pack's private keys are encrypted with a
 * random key, which is encrypted with the private key of each member. All tabs and accounts share the stored record.
 */
import { runExclusive } from "#entities/platform/queue/tabLocks";
import { makeid } from "#entities/platform/lib/random";
import { sitemessage } from "../../../toolkit/index";
import { toHex } from "../../cryptography/encodings";
import type { Platform } from "../../platform";
import { mergeEach, mergeParallelLists, type Merge } from "../../threeWayMerge";
import { readStored, mergeStored, writeStored } from "../../localStorage";

/** Parallel lists with an entry for each member. */
interface StoredPack {
  addresses: string[];
  /** The members' private keys, encrypted with the pack's key. */
  keys: string[];
  /** The pack's key, encrypted with each member's private key. */
  aes: string[];
}

/** The decrypted form, which is never stored. */
interface OpenPack {
  addresses: string[];
  private: string[];
  aes: string[];
  _key: string;
}

interface Pool {
  /** The pack's id for each address. Derived from `packs`. */
  map: Record<string, string>;
  packs: Record<string, StoredPack>;
}

type Code =
  "state" | "key" | "address" | "disabledcryptography" | "failedkeypair" | "hasinthispack" | "hasinanotherpack";
type Done<T> = (result?: T | null, code?: Code | "cipher") => void;

const KEY = "pool";
const mergePacks = mergeEach(mergeParallelLists("addresses", "keys", "aes"));
/** Ignores `map`, which is derived again after each merge. */
const mergePools: Merge<Pool> = (ours, base, theirs) => {
  mergePacks(ours.packs, base?.packs, theirs.packs ?? {});
  return ours;
};
const emptyPool = (): Pool => ({ map: {}, packs: {} });
const entryOf = <T>(table: Record<string, T>, name: string) => (Object.hasOwn(table, name) ? table[name] : undefined);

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
      this.current = this.get(); // another tab may have created the pack
      const existing = this.getPack(address);
      if (existing) return existing;
      const pack = await this.#createPack();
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

  new = (done: Done<StoredPack>): void => callBackWithCode(this.#createPack(), done);

  async #createPack(): Promise<StoredPack> {
    const address = this.#ownAddress();
    if (!address) throw "state";
    const privateKey = this.#ownKey();
    if (!privateKey) throw "key";
    const pack: OpenPack = { addresses: [], private: [], aes: [], _key: this.#ciphers.random.crypto() };
    return this.#encryptPack(await this.#append(pack, address, privateKey, pack._key));
  }

  push = (pack: OpenPack, address: string, privateKey: string, packKey: string, done?: Done<OpenPack>): void =>
    callBackWithCode(this.#append(pack, address, privateKey, packKey), done);

  /** Encrypts before it changes any list: all of them must have the same length. */
  async #append(pack: OpenPack, address: string, privateKey: string, packKey: string): Promise<OpenPack> {
    const encryptedKey = await this.#encrypt(packKey, privateKey);
    pack.addresses.push(address);
    pack.private.push(privateKey);
    pack.aes.push(encryptedKey);
    return pack;
  }

  export = (pack: OpenPack, done?: Done<StoredPack>): void => callBackWithCode(this.#encryptPack(pack), done);

  async #encryptPack({ addresses, aes, private: keys, _key }: OpenPack): Promise<StoredPack> {
    const encrypted = await Promise.all(keys.map((key) => this.#encrypt(key, _key)));
    return { addresses: [...addresses], keys: encrypted, aes: [...aes] };
  }

  expand = (pack: StoredPack, done?: Done<OpenPack>): void => callBackWithCode(this.#decryptPack(pack), done);

  async #decryptPack({ addresses, aes, keys }: StoredPack): Promise<OpenPack> {
    const own = this.#ownAddress();
    if (!own) throw "state";
    const member = addresses.indexOf(own);
    if (member < 0) throw "address";
    if (this.#platform.cryptography.disabled) throw "disabledcryptography";
    const packKey = await this.#decrypt(aes[member], this.#ownKey());
    const privateKeys = await Promise.all(keys.map((key) => this.#decrypt(key, packKey)));
    return { addresses: [...addresses], private: privateKeys, aes: [...aes], _key: packKey };
  }

  dumpKey = (pack: StoredPack, address: string, done?: (key: string | null) => void): void =>
    this.expand(pack, (open) => done?.(open?.private[open.addresses.indexOf(address)] ?? null));

  /** Returns the extended pack. The caller has to export it, replace the stored pack and call `save`. */
  add = (pack: OpenPack, secret: string, done?: Done<OpenPack>): void =>
    callBackWithCode(this.#addMember(pack, secret), done);

  async #addMember(pack: OpenPack, secret: string): Promise<OpenPack> {
    const keyPair = this.#platform.app.user.keysPairFromPrivate(secret);
    if (!keyPair?.privateKey) throw "failedkeypair";
    const address = this.#platform.sdk.address.hvrasimple(keyPair.publicKey).address!;
    if (pack.addresses.includes(address)) throw "hasinthispack";
    // read from storage, since another tab may have added the account to a pack
    const packs = Object.values(readStored(KEY, emptyPool()).packs ?? {});
    const otherPack = packs.find(({ addresses }) => addresses.includes(address) && addresses.length > 1);
    if (otherPack) throw otherPack.addresses.includes(pack.addresses[0]) ? "hasinthispack" : "hasinanotherpack";
    await this.#append(pack, address, toHex(keyPair.privateKey), pack._key);
    return pack;
  }

  remove = (pack: StoredPack | OpenPack, address: string): boolean => {
    const member = pack.addresses.indexOf(address);
    if (member < 0) return false;
    const { private: decryptedKeys, keys } = pack as Partial<OpenPack & StoredPack>;
    for (const list of [pack.addresses, pack.aes, decryptedKeys, keys]) list?.splice(member, 1);
    delete this.get().map[address];
    return true;
  };

  getPack = (address: string): [pack: StoredPack, id: string] | undefined => {
    const { map, packs } = this.get();
    const id = entryOf(map, address);
    const pack = id && entryOf(packs, id);
    return pack ? [pack, id] : undefined;
  };

  /** Loads the members' profiles. */
  info = ({ addresses }: Pick<StoredPack, "addresses">, done: Parameters<Platform["sdk"]["users"]["get"]>[1]): void =>
    void this.#platform.sdk.users.get(addresses, done, true);

  currentMap = (): void => {
    if (!this.current) return;
    const members = Object.entries(this.current.packs).flatMap(([id, { addresses }]) =>
      addresses.map((address) => [address, id]),
    );
    this.current.map = Object.fromEntries(members);
  };

  save = (): void => void runExclusive(KEY, async () => this.#write()).catch(logError);

  /** Merges the changes of other tabs. */
  #write(): void {
    if (!this.#ownAddress() || !this.current) return;
    mergeStored(KEY, this.current, mergePools);
    this.#removeLeftPacks();
    this.currentMap();
    try {
      writeStored(KEY, this.current, mergePools);
    } catch (error) {
      logError(error);
    }
  }

  /** Removes packs whose only member is in another pack now. */
  #removeLeftPacks(): void {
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

  /** An empty result means that encryption or decryption failed, since no key is empty. */
  #cipher(method: "encryption" | "decryption", text: string, key: string): Promise<string> {
    return new Promise((resolve, reject) =>
      this.#ciphers.aeswc[method](text, key, null, (result) => (result ? resolve(result) : reject("cipher"))),
    );
  }
  #encrypt = (text: string, key: string) => this.#cipher("encryption", text, key);
  #decrypt = (text: string, key: string) => this.#cipher("decryption", text, key);
}

const logError = (error: unknown) => console.warn("[corvel] key pool:", error);
const codeOf = (error: unknown) => (typeof error === "string" ? error : "cipher") as Code | "cipher";

const callBackWithCode = <T>(promise: Promise<T>, done?: Done<T>): void =>
  void promise.then(
    (result) => done?.(result),
    (error: unknown) => done?.(null, codeOf(error)),
  );
