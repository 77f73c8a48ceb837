/** How far new accounts have come on their way to the chain, which takes longer than a page may live. */
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import type { Platform } from "../../platform";
import { writeText, readStored, writeStored } from "../../localStorage";

/** Its number, or true for a step without one. */
type Stage = number | true;

const KEY = "registrations";
/** The coins are asked for, so the key is worth keeping. */
const COINS_REQUESTED = 3;

/** Whoever uses the address doesn't want to be reminded to save its key. */
const dismissal = (address: string) => `${address}rm`;

export class Registrations {
  readonly #platform: Platform;
  #storage?: Record<string, Stage>;
  clbks: Record<string, ((address: string) => void) | null | undefined> = {};
  /** Where the user has set out to register. */
  redirect?: string;
  readonly mappings = {
    loggingMapping: {
      1: "USER_ADDRESS_GENERATED",
      2: "USER_FILLED_ACCOUNT_INFO",
      3: "COINS_REQUEST_SENT",
      4: "COINS_REQUEST_COMPLETED",
      5: "ACCOUNT_CREATING_TRANSACTION_SUCCESS",
      6: "ACCOUNT_SUCCESSFULLY_CREATED",
    } as Record<number, string | undefined>,
  };

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** By address. */
  get storage(): Record<string, Stage> {
    this.#storage ??= readStored(KEY, {});
    return this.#storage;
  }

  load = (): void => void (this.#storage = readStored(KEY, {}));
  save = (): void => {
    try {
      writeStored(KEY, this.storage);
    } catch (error) {
      console.warn("[corvel] registrations not stored:", error);
    }
  };
  forget = (): void => {
    this.#storage = undefined;
    this.clbks = {};
  };

  #me = () => this.#platform.app.user.address.value;

  #changed(address: string): void {
    this.save();
    for (const listener of Object.values(this.clbks)) listener?.(address);
  }

  add = (address: string, stage?: number): void => {
    this.#platform.app.Logger?.info?.({
      actionId: "USER_REGISTRATION_PROCESS",
      actionSubType: stage ? (this.mappings.loggingMapping[stage] ?? stage) : undefined,
      actionValue: bytesToHex(sha256(utf8ToBytes(address))),
    });
    this.storage[address] = stage || true;
    this.#changed(address);
  };

  remove = (address = this.#me()): void => {
    if (!address || !this.storage[address]) return;
    delete this.storage[address];
    this.#changed(address);
  };

  value = (address: string): Stage | 0 | undefined => (this.storage[dismissal(address)] ? 0 : this.storage[address]);

  /** Whether to remind of saving the key. */
  showprivate = (address = this.#me()): boolean => Number(address && this.value(address)) >= COINS_REQUESTED;

  donotshowprivate = (address = this.#me()): void => {
    if (!address) return;
    this.storage[dismissal(address)] = true;
    this.#changed(address);
    writeText(`needshowkey_${address}`, "false");
  };

  getredirectFromCurrentPage = (): void => void (this.redirect = this.#platform.app.nav.get?.pathnameSearch?.());
}
