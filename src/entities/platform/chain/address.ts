/** Addresses in base58check and bech32, and the output scripts that they stand for. */
import { bech32, createBase58check } from "@scure/base";
import { concatBytes } from "@noble/hashes/utils.js";
import { expectBytes } from "./checks";
import { sha256 } from "./crypto";
import { networks, type Network } from "./networks";
import { compile } from "./script";
import { opcodes as OPS } from "./opcodes";
import { isP2pkh, isP2sh, isP2wpkh, isP2wsh } from "./scriptTemplates";

export const base58check = createBase58check(sha256);

export function fromBase58Check(address: string): { version: number; hash: Uint8Array } {
  const payload = base58check.decode(address);
  if (payload.length < 21) throw new TypeError(`${address} is too short`);
  if (payload.length > 21) throw new TypeError(`${address} is too long`);
  return { version: payload[0], hash: payload.slice(1) };
}

export function toBase58Check(hash: Uint8Array, version: number): string {
  expectBytes(hash, "hash", 20);
  return base58check.encode(concatBytes(Uint8Array.of(version), hash));
}

export function fromBech32(address: string): { version: number; prefix: string; data: Uint8Array } {
  const { prefix, words } = bech32.decode(address as `${string}1${string}`);
  return { version: words[0], prefix, data: bech32.fromWords(words.slice(1)) };
}

export const toBech32 = (data: Uint8Array, version: number, prefix: string): string =>
  bech32.encode(prefix, [version, ...bech32.toWords(data)]);

export function fromOutputScript(output: Uint8Array, network: Network = networks.bitcoin): string {
  if (isP2pkh(output)) return toBase58Check(output.slice(3, 23), network.pubKeyHash);
  if (isP2sh(output)) return toBase58Check(output.slice(2, 22), network.scriptHash);
  if (isP2wpkh(output) || isP2wsh(output)) return toBech32(output.slice(2), 0, network.bech32);
  throw new Error("Output script has no matching Address");
}

const attempt = <T>(decode: (text: string) => T, text: string): T | undefined => {
  try {
    return decode(text);
  } catch {
    return undefined;
  }
};

export function toOutputScript(address: string, network: Network = networks.bitcoin): Uint8Array {
  const base58 = attempt(fromBase58Check, address);
  if (base58?.version === network.pubKeyHash)
    return compile([OPS.OP_DUP, OPS.OP_HASH160, base58.hash, OPS.OP_EQUALVERIFY, OPS.OP_CHECKSIG]);
  if (base58?.version === network.scriptHash) return compile([OPS.OP_HASH160, base58.hash, OPS.OP_EQUAL]);

  const segwit = base58 ? undefined : attempt(fromBech32, address);
  if (segwit && segwit.prefix !== network.bech32) throw new Error(`${address} has an invalid prefix`);
  if (segwit?.version === 0 && (segwit.data.length === 20 || segwit.data.length === 32))
    return compile([OPS.OP_0, segwit.data]);
  throw new Error(`${address} has no matching Script`);
}
