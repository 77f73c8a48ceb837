/** The account's wallet addresses. They are stored, since deriving each of them takes some milliseconds. */
import { hmac } from "@noble/hashes/hmac.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { rand } from "#entities/platform/lib/random";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { readText } from "../../localStorage";
import type { Address } from "./address";

type Payment = ReturnType<Address["wallet"]>;

const DEFAULT_COUNT = 10;
const MAX_COUNT = 1000;

const empty = () => ({ addresses: [] as string[], addressesobj: [] as Payment[] });

/** The number of addresses that the account uses. Any of them may have coins. */
function storedCount(owner: string): number {
  const count = Number(readText(`${owner}addressesNum`));
  return Number.isInteger(count) && count >= 1 && count <= MAX_COUNT ? count : DEFAULT_COUNT;
}

export class Addresses {
  readonly #platform: Platform;
  storage = empty();

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => void (this.storage = empty());

  init = (done?: Done): void => callBack(this.#load(), done);

  async #load(): Promise<void> {
    const owner = this.#owner();
    if (!owner) return;
    this.storage = empty();
    const expectedCount = storedCount(owner);
    this.#readStored(owner)
      .slice(0, expectedCount)
      .forEach((address, n) => this.addCachedWallet(n, address));
    const isComplete = this.storage.addresses.length === expectedCount;
    while (this.storage.addresses.length < expectedCount) this.addWalletAddress();
    if (isComplete && readText(`${owner}addressesNum`) === String(expectedCount)) return;
    try {
      this.save();
    } catch (error) {
      console.warn("[corvel] wallet addresses not stored:", error); // the next start derives the same ones again
    }
  }

  #owner = (): string | undefined => this.#platform.sdk.address.hvra()?.address;

  /** An HMAC with the account's private key. It reveals if another script has put a foreign address into the storage. */
  #sign(list: string): string {
    return bytesToHex(hmac(sha256, this.#platform.app.user.private.value!, utf8ToBytes(list)));
  }

  #readStored(owner: string): string[] {
    const list = readText(`${owner}wallets2`);
    return list && readText(`${owner}wallets2seal`) === this.#sign(list) ? JSON.parse(list) : [];
  }

  /** Throws if the storage is full or blocked. Never lowers the stored count, since the list may not be loaded yet. */
  save = (): void => {
    const owner = this.#owner();
    const { addresses } = this.storage;
    if (!owner || !addresses.length) return;
    const list = JSON.stringify(addresses);
    localStorage.setItem(`${owner}wallets2`, list);
    localStorage.setItem(`${owner}wallets2seal`, this.#sign(list));
    localStorage.setItem(`${owner}addressesNum`, String(Math.max(addresses.length, storedCount(owner))));
  };

  /** Only a signature needs the payment, so it is derived at the first access. */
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

  /** Stored before anybody pays to the address: otherwise the next start would not look for coins there. */
  #createAddress(): string {
    const address = this.addWalletAddress();
    this.save();
    return address;
  }

  getRandomAddress = (): string => {
    const { addresses } = this.storage;
    return addresses.length ? addresses[rand(0, Math.min(addresses.length, DEFAULT_COUNT) - 1)] : this.#createAddress();
  };

  getFirstRandomAddress = (done?: Done<string>): void =>
    callBack(
      Promise.resolve().then(() => this.getRandomAddress()),
      done,
    );

  addNewWalletAddress = (done?: Done<string>): void => callBack(this.#findUnused(), done);

  async #findUnused(): Promise<string> {
    const { api } = this.#platform.app;
    for (const address of this.storage.addresses) {
      const outputs: unknown = await api.rpc("txunspent", [[address], 1, 9_999_999]).catch(() => []);
      if (!Array.isArray(outputs) || !outputs.length) return address;
    }
    return this.#createAddress();
  }
}
