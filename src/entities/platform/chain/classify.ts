/** Names the type of output scripts, spending scripts and witnesses. */
import { isCanonicalPubKey, isCanonicalScriptSignature, compile, decompile, OPS, type Chunk } from "./script";
import { isHtlc, isP2pkh, isP2sh, isP2wpkh, isP2wsh } from "./scriptTemplates";
import { isBytes } from "@noble/hashes/utils.js";

export const types = {
  P2MS: "multisig",
  NONSTANDARD: "nonstandard",
  NULLDATA: "nulldata",
  P2PK: "pubkey",
  P2PKH: "pubkeyhash",
  HTLC: "htlc",
  P2SH: "scripthash",
  P2WPKH: "witnesspubkeyhash",
  P2WSH: "witnessscripthash",
  WITNESS_COMMITMENT: "witnesscommitment",
} as const;

export type ScriptType = (typeof types)[keyof typeof types];

/**
 * OP_RETURN, a push of 36 bytes and the 4-byte header of BIP141. A 32-byte hash follows, hence the
 * minimum of 38 bytes in `output`.
 */
const WITNESS_COMMITMENT = [OPS.OP_RETURN, 0x24, 0xaa, 0x21, 0xa9, 0xed];

/**
 * Turns the null of an undecodable script into an error, so callers can work with chunks without
 * checking.
 */
function split(script: Uint8Array): Chunk[] {
  const chunks = decompile(script);
  if (!chunks) throw new TypeError("Invalid script");
  return chunks;
}

function isMultisigOutput(chunks: Chunk[]): boolean {
  // The shortest form has four chunks: m, one key, n and the opcode.
  if (chunks.length < 4 || chunks.at(-1) !== OPS.OP_CHECKMULTISIG) return false;
  const [m, n] = [chunks[0], chunks.at(-2)!];
  if (typeof m !== "number" || typeof n !== "number") return false;
  const isInOrder = m >= OPS.OP_1 && m <= n && n <= OPS.OP_16;
  // OP_RESERVED lies just below OP_1, so subtracting it turns an opcode into its number. A 2-of-3
  // script has 6 chunks, and OP_3 gives 3, which equals 6 - 3 keys.
  return isInOrder && n - OPS.OP_RESERVED === chunks.length - 3 && chunks.slice(1, -2).every(isCanonicalPubKey);
}

/**
 * The fixed templates are tested on the raw bytes first. A script that matches none of them and
 * cannot be decoded throws in `split`; it is not reported as nonstandard.
 */
export function output(script: Uint8Array): ScriptType {
  if (isP2wpkh(script)) return types.P2WPKH;
  if (isP2wsh(script)) return types.P2WSH;
  if (isP2pkh(script)) return types.P2PKH;
  if (isP2sh(script)) return types.P2SH;
  if (isHtlc(script)) return types.HTLC;
  const chunks = split(script);
  if (isMultisigOutput(chunks)) return types.P2MS;
  if (chunks.length === 2 && isCanonicalPubKey(chunks[0]) && chunks[1] === OPS.OP_CHECKSIG) return types.P2PK;
  // Must come before the NULLDATA test, which would also match since a commitment starts with
  // OP_RETURN.
  if (script.length > 37 && WITNESS_COMMITMENT.every((byte, i) => byte === script[i])) return types.WITNESS_COMMITMENT;
  if (script.length > 1 && script[0] === OPS.OP_RETURN) return types.NULLDATA;
  return types.NONSTANDARD;
}

const isKeyHashInput = (chunks: Chunk[]) =>
  chunks.length === 2 && isCanonicalScriptSignature(chunks[0]) && isCanonicalPubKey(chunks[1]);

const isKeyInput = (chunks: Chunk[]) => chunks.length === 1 && isCanonicalScriptSignature(chunks[0]);

/** OP_0 stands for a missing signature. */
function isMultisigInput(chunks: Chunk[], allowIncomplete: boolean): boolean {
  // The first OP_0 is the extra item that OP_CHECKMULTISIG takes from the stack, not a missing
  // signature, so it is required even when `allowIncomplete` is false.
  if (chunks.length < 2 || chunks[0] !== OPS.OP_0) return false;
  const isSignature = (chunk: Chunk) => isCanonicalScriptSignature(chunk) || (allowIncomplete && chunk === OPS.OP_0);
  return chunks.slice(1).every(isSignature);
}

/** Whether the pushed signatures and keys have the form that `script` needs. */
function spends(pushes: Chunk[], script: Uint8Array, allowIncomplete: boolean): boolean {
  // Without this test, `output` would throw on a last item that is not a script at all. An empty
  // script spends nothing.
  if (!decompile(script)?.length) return false;
  const type = output(script);
  if (type === types.P2PKH) return isKeyHashInput(pushes);
  if (type === types.P2MS) return isMultisigInput(pushes, allowIncomplete);
  return type === types.P2PK && isKeyInput(pushes);
}

function isScriptHashInput(chunks: Chunk[], allowIncomplete: boolean): boolean {
  // The last push is taken as the redeem script, and the pushes before it must satisfy that
  // script.
  const redeemScript = chunks.at(-1);
  if (!isBytes(redeemScript)) return false;
  const isWitnessProgram = isP2wpkh(redeemScript) || isP2wsh(redeemScript);
  // A witness program wrapped in P2SH has its signatures in the witness, so here the redeem script
  // stands alone.
  if (chunks.length === 1 && isWitnessProgram) return true;
  return spends(chunks.slice(0, -1), redeemScript, allowIncomplete);
}

/**
 * Throws if the script cannot be decoded. A form that fits no test is NONSTANDARD, and
 * `allowIncomplete` affects only multisig, bare or inside P2SH.
 */
export function input(script: Uint8Array, allowIncomplete = false): ScriptType {
  const chunks = split(script);
  if (isKeyHashInput(chunks)) return types.P2PKH;
  if (isScriptHashInput(chunks, allowIncomplete)) return types.P2SH;
  if (isMultisigInput(chunks, allowIncomplete)) return types.P2MS;
  return isKeyInput(chunks) ? types.P2PK : types.NONSTANDARD;
}

export function witness(items: Uint8Array[], allowIncomplete = false): ScriptType {
  // Only a compressed key of 33 bytes counts as P2WPKH; with a longer one, the last item is tried
  // as a witness script.
  if (items.length === 2 && items[1].length === 33 && isKeyHashInput(items)) return types.P2WPKH;
  // Must precede the use of the last item below, which an empty witness does not have.
  if (items.length === 0) return types.NONSTANDARD;
  // through the compiled form, where an empty item becomes OP_0
  const pushes = split(compile(items.slice(0, -1)));
  return spends(pushes, items.at(-1)!, allowIncomplete) ? types.P2WSH : types.NONSTANDARD;
}
