/** The account's row of wallet addresses. They are stored, since each takes some milliseconds to derive. */
import { hmac } from "@noble/hashes/hmac.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { rand } from "#entities/platform/lib/random";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { readText } from "../../localStorage";
import type { Address } from "./address";

type Payment = ReturnType<Address["wallet"]>;

const COUNT = 10;
const MOST = 1000;

const empty = () => ({ addresses: [] as string[], addressesobj: [] as Payment[] });

/** How many there are to be: coins may lie on any of them. */
function storedCount(owner: string): number {
  const count = Number(readText(`${owner}addressesNum`));
  return Number.isInteger(count) && count >= 1 && count <= MOST ? count : COUNT;
}

export class Addresses {
  readonly #platform: Platform;
  storage = empty();

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => void (this.storage = empty());

  init = (done?: Done): void => callBack(this.#fill(), done);

  async #fill(): Promise<void> {
    const owner = this.#owner();
    if (!owner) return;
    this.storage = empty();
    const wanted = storedCount(owner);
    this.#readStored(owner)
      .slice(0, wanted)
      .forEach((address, n) => this.addCachedWallet(n, address));
    const isComplete = this.storage.addresses.length === wanted;
    while (this.storage.addresses.length < wanted) this.addWalletAddress();
    if (isComplete && readText(`${owner}addressesNum`) === String(wanted)) return;
    try {
      this.save();
    } catch (error) {
      console.warn("[corvel] wallet addresses not stored:", error); // they are the same when derived anew
    }
  }

  #owner = (): string | undefined => this.#platform.sdk.address.hvra()?.address;

  /** Only the account itself can make it, so nobody else's address gets into the list by way of the storage. */
  #seal(list: string): string {
    return bytesToHex(hmac(sha256, this.#platform.app.user.private.value!, utf8ToBytes(list)));
  }

  #readStored(owner: string): string[] {
    const list = readText(`${owner}wallets2`);
    return list && readText(`${owner}wallets2seal`) === this.#seal(list) ? JSON.parse(list) : [];
  }

  /** Throws when the storage is full or forbidden. Before `init` the list may be shorter than it was. */
  save = (): void => {
    const owner = this.#owner();
    const { addresses } = this.storage;
    if (!owner || !addresses.length) return;
    const list = JSON.stringify(addresses);
    localStorage.setItem(`${owner}wallets2`, list);
    localStorage.setItem(`${owner}wallets2seal`, this.#seal(list));
    localStorage.setItem(`${owner}addressesNum`, String(Math.max(addresses.length, storedCount(owner))));
  };

  /** Its payment, which only a signature needs, is derived when it is first read. */
  addCachedWallet = (n: number, address: string): void => {
    const { addresses, addressesobj } = this.storage;
    const derive = (): Payment => (addressesobj[n] = this.#platform.sdk.address.wallet(n));
    addresses[n] = address;
    addressesobj[n] = new Proxy({} as Payment, { get: (_, field) => Reflect.get(derive(), field) });
  };

  addWalletAddress = (n = this.storage.addresses.length): string => {
    const payment = this.#platform.sdk.address.wallet(n);
    this.storage.addresses[n] = payment.address!;
    this.storage.addressesobj[n] = payment;
    return payment.address!;
  };

  /** One that is kept before somebody pays to it: the next start would else not look there for coins. */
  #newAddress(): string {
    const address = this.addWalletAddress();
    this.save();
    return address;
  }

  getRandomAddress = (): string => {
    const { addresses } = this.storage;
    return addresses.length ? addresses[rand(0, Math.min(addresses.length, COUNT) - 1)] : this.#newAddress();
  };

  getFirstRandomAddress = (done?: Done<string>): void =>
    callBack(
      Promise.resolve().then(() => this.getRandomAddress()),
      done,
    );

  addNewWalletAddress = (done?: Done<string>): void => callBack(this.#unused(), done);

  async #unused(): Promise<string> {
    const { api } = this.#platform.app;
    for (const address of this.storage.addresses) {
      const outputs: unknown = await api.rpc("txunspent", [[address], 1, 9_999_999]).catch(() => []);
      if (!Array.isArray(outputs) || !outputs.length) return address;
    }
    return this.#newAddress();
  }
}
