/**
 * Hash time-locked payments: the receiver claims the coins with a secret, or the sender gets them back after the lock time.
 * On pages that load this script, the platform object has an instance, but nothing calls it. The chain library can't sign for
 * these outputs, so a sender needs another signer to spend them.
 */
import { utf8ToBytes } from "@noble/hashes/utils.js";
import { bitcoin } from "#entities/platform/chain/index";
import { secretFor } from "./lib/multisha";

export class HTLS {
  /** The secret, as hex digits. It is used as text, not as the bytes that the digits stand for. */
  hash = (privateKey: string, txid: string): string => secretFor(privateKey, txid);

  createPayment = (privateKey: string, txid: string, lock: number, reciever: string, sender: string) => {
    if (!Number.isSafeInteger(lock) || lock < 1) throw new TypeError("Expected a lock time of 1 or more");
    const { address, crypto, opcodes, payments, script } = bitcoin;
    const keyHash = (of: string) => address.fromBase58Check(of).hash;
    const output = script.compile([
      opcodes.OP_IF,
      opcodes.OP_SHA256,
      crypto.sha256(utf8ToBytes(this.hash(privateKey, txid))),
      opcodes.OP_EQUALVERIFY,
      opcodes.OP_DUP,
      opcodes.OP_HASH160,
      keyHash(reciever),
      opcodes.OP_ELSE,
      script.number.encode(lock),
      opcodes.OP_CHECKLOCKTIMEVERIFY,
      opcodes.OP_DROP,
      opcodes.OP_DUP,
      opcodes.OP_HASH160,
      keyHash(sender),
      opcodes.OP_ENDIF,
      opcodes.OP_EQUALVERIFY,
      opcodes.OP_CHECKSIG,
    ]);
    return payments.p2sh({ redeem: { output } });
  };
}

Object.assign(globalThis, { HTLS });
