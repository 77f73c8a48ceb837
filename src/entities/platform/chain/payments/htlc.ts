/**
 * A hashed time-lock contract: an output that the receiver spends by revealing a secret, or the sender after a lock
 * time. The top item of the spending stack selects the branch. In the standard form, which nodes recognise, that item
 * stays on the stack and makes the sender's branch fail. With OP_IFDUP as the first opcode, both branches work.
 */
import { bytesToHex, hexToBytes, utf8ToBytes } from "@noble/hashes/utils.js";
import { fromBase58Check, toBase58Check } from "../address";
import { sha256 } from "../crypto";
import { isPoint } from "../ecc";
import type { Network } from "../networks";
import { isHtlc } from "../scriptTemplates";
import { compile, decompile, isCanonicalScriptSignature, number, OPS, type Chunk } from "../script";
import { checkFields, createPayment, type Payment, type PaymentFields, type PaymentOptions } from "./payment";

export interface HtlcRecord {
  sender: string;
  reciever: string;
  /** For OP_CHECKLOCKTIMEVERIFY. */
  lock: number;
  secret?: string;
  /** SHA-256 of the secret in hex, when the secret is unknown. */
  secrethash?: string;
}

const EMPTY = new Uint8Array();

function secretHash({ secret, secrethash }: HtlcRecord): Uint8Array {
  if (secret) return sha256(secret);
  if (typeof secrethash !== "string" || !/^[\da-f]{64}$/i.test(secrethash))
    throw new TypeError("Expected a secret, or 32 bytes in hexadecimal text for secrethash");
  return hexToBytes(secrethash);
}

function outputScript(record: HtlcRecord): Uint8Array {
  if (!Number.isSafeInteger(record.lock)) throw new TypeError("Expected an integer for lock");
  const keyCheck = (address: string): Chunk[] => [OPS.OP_DUP, OPS.OP_HASH160, fromBase58Check(address).hash];
  const hashlockBranch = [OPS.OP_SHA256, secretHash(record), OPS.OP_EQUALVERIFY, ...keyCheck(record.reciever)];
  const lock = number.encode(record.lock);
  const timelockBranch = [lock, OPS.OP_CHECKLOCKTIMEVERIFY, OPS.OP_DROP, ...keyCheck(record.sender)];
  const end = [OPS.OP_ENDIF, OPS.OP_EQUALVERIFY, OPS.OP_CHECKSIG];
  return compile([OPS.OP_DUP, OPS.OP_IF, ...hashlockBranch, OPS.OP_ELSE, ...timelockBranch, ...end]);
}

/** Reads an output script: everything but the secret. */
function readOutput(script: Uint8Array, { pubKeyHash }: Network): HtlcRecord | undefined {
  if (!isHtlc(script)) return undefined;
  const addressAt = (offset: number) => toBase58Check(script.slice(offset, offset + 20), pubKeyHash);
  return {
    secrethash: bytesToHex(script.slice(4, 36)),
    reciever: addressAt(40),
    lock: number.decode(script.slice(62, 65)),
    sender: addressAt(70),
  };
}

export function htlc(given: PaymentFields, { validate = true }: PaymentOptions = {}): Payment {
  checkFields(given, ["address", "htlc", "hash", "output", "input", "pubkey", "signature"]);
  if (given.htlc !== undefined && (typeof given.htlc !== "object" || given.htlc === null))
    throw new TypeError("Expected an object for htlc");
  if (validate && given.pubkey && !isPoint(given.pubkey)) throw new TypeError("Expected a point for pubkey");
  if (validate && given.signature && !isCanonicalScriptSignature(given.signature))
    throw new TypeError("Expected a script signature for signature");

  const pushAt = (position: number) => {
    const chunk = given.input && decompile(given.input)?.[position];
    return typeof chunk === "number" ? undefined : chunk;
  };
  return createPayment("htlc", given, {
    output: ({ htlc }) => htlc && outputScript(htlc),
    htlc: ({ network }) => given.output && readOutput(given.output, network),
    input: ({ signature, pubkey, htlc }) =>
      signature && pubkey ? compile([signature, pubkey, htlc?.secret ? utf8ToBytes(htlc.secret) : EMPTY]) : undefined,
    witness: ({ input }) => input && [],
    pubkey: () => pushAt(1),
    signature: () => pushAt(0),
  });
}
