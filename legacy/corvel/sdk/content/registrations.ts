/** The progress of registrations, which may take longer than a page is open. Some steps wait for the chain. */
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import type { Platform } from "../../platform";
import { writeText, readStored, writeStored } from "../../localStorage";

/** The number of the step, or true if it has none. */
type Stage = number | true;

const KEY = "registrations";
/** From this step on, the account's key must not be lost. */
const COINS_REQUESTED = 3;

/** The key of the entry that switches off the reminder to save the private key. */
const dismissal = (address: string) => `${address}rm`;

export class Registrations {
  readonly #platform: Platform;
  #storage?: Record<string, Stage>;
  clbks: Record<string, ((address: string) => void) | null | undefined> = {};
  /** The page on which the user started the registration. */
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

  /** The registration steps by address. */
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

  #saveAndNotify(address: string): void {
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
    this.#saveAndNotify(address);
  };

  remove = (address = this.#me()): void => {
    if (!address || !this.storage[address]) return;
    delete this.storage[address];
    this.#saveAndNotify(address);
  };

  value = (address: string): Stage | 0 | undefined => (this.storage[dismissal(address)] ? 0 : this.storage[address]);

  /** Whether to remind the user to save the private key. */
  showprivate = (address = this.#me()): boolean => Number(address && this.value(address)) >= COINS_REQUESTED;

  donotshowprivate = (address = this.#me()): void => {
    if (!address) return;
    this.storage[dismissal(address)] = true;
    this.#saveAndNotify(address);
    writeText(`needshowkey_${address}`, "false");
  };

  getredirectFromCurrentPage = (): void => void (this.redirect = this.#platform.app.nav.get?.pathnameSearch?.());
}
