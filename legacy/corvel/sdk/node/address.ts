/** The account's main address, and the numbered keys and addresses of its wallet. */
import { bitcoin, type KeyPair } from "#entities/platform/chain/index";
import { firstRecord } from "#entities/platform/nodeFields";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";

type AddressKind = "p2pkh" | "p2wpkh" | "p2sh";

const wrapped = (pubkey: Uint8Array) => bitcoin.payments.p2sh({ redeem: bitcoin.payments.p2wpkh({ pubkey }) });

export class Address {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  path = (n: number): string => `m/44'/0'/0'/${n}'`;
  path33 = (n: number): string => `m/33'/0'/0'/${n}'`;

  /** The usual kind of payment for a public key. */
  hvrasimple = (pubkey: Uint8Array) => bitcoin.payments.p2pkh({ pubkey });

  /** Returns a payment of the chain library, which contains the address. Uses the signed-in user's key by default. */
  hvra = (pubkey?: Uint8Array | null, kind: AddressKind = "p2pkh") => {
    const key = pubkey ?? this.#platform.app.user.key.value;
    if (!key?.length) return undefined;
    if (kind === "p2sh") return wrapped(key);
    return kind === "p2pkh" || kind === "p2wpkh" ? bitcoin.payments[kind]({ pubkey: key }) : undefined;
  };

  dumpKeys = (n: number, seed = this.#platform.app.user.private.value): KeyPair => {
    if (!seed?.length) throw new Error("nobody is signed in");
    const { bip32, ECPair } = bitcoin;
    return ECPair.fromWIF(bip32.fromSeed(seed).derivePath(this.path(n)).toWIF());
  };

  dumpPrivKey = (n: number) => this.dumpKeys(n).privateKey;

  wallet = (n: number, seed?: Uint8Array) => wrapped(this.dumpKeys(n, seed).publicKey);

  /** Whether the address is registered on the chain. */
  registration = (address: string, done?: Done<boolean>): void => {
    const request = this.#platform.app.api.rpc("getaddressregistration", [[address]]);
    callBack(
      request.then((found) => Number(firstRecord(found).date) > 0),
      done,
    );
  };
}
