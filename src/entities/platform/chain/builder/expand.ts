/** Derives the builder's data about an input from its scripts. */
import { isBytes } from "@noble/hashes/utils.js";
import { sameBytes } from "../checks";
import * as classify from "../classify";
import { hash160 } from "../crypto";
import * as ecc from "../ecc";
import { p2pkh, p2sh, p2wpkh, p2wsh } from "../payments/index";
import { compile, decompile, OPS, signature as scriptSignature } from "../script";
import type { Transaction } from "../transaction";
import type { SigningRecord } from "./signingRecord";

const { types } = classify;

export type Signers = Pick<SigningRecord, "pubkeys" | "signatures" | "maxSignatures"> & { type: classify.ScriptType };

/** The keys that can sign for an output script: `ownKey` if it can, or those in the script itself. */
export function expandOutput(script: Uint8Array, ownKey?: Uint8Array): Signers {
  const type = classify.output(script);
  const owner = (isOwner: boolean): Signers =>
    ownKey && isOwner ? { type, pubkeys: [ownKey], signatures: [undefined] } : { type };
  const holdsKey = (hash: Uint8Array) => ownKey !== undefined && sameBytes(hash, hash160(ownKey));

  switch (type) {
    case types.HTLC:
      return owner(true); // which of the two keys may sign depends on the branch of the script
    case types.P2PKH:
      return owner(holdsKey(script.slice(3, 23)));
    case types.P2WPKH:
      return owner(holdsKey(script.slice(2)));
    case types.P2PK:
    case types.P2MS: {
      const chunks = decompile(script)!;
      const pubkeys = chunks.filter((chunk) => isBytes(chunk));
      const maxSignatures = type === types.P2MS ? (chunks[0] as number) - OPS.OP_RESERVED : undefined;
      return { type, pubkeys, signatures: pubkeys.map(() => undefined), maxSignatures };
    }
    default:
      return { type };
  }
}

/** `script` is the output or redeem script that is being spent, where it is known. */
export function expandInput(scriptSig: Uint8Array, witness: Uint8Array[], script?: Uint8Array): SigningRecord {
  if (scriptSig.length === 0 && witness.length === 0) return {};
  const chunks = decompile(scriptSig) ?? [];
  switch (script ? classify.output(script) : classifySpending(scriptSig, witness)) {
    case types.P2WPKH: {
      const [signature, pubkey] = witness;
      return { ...spent(types.P2WPKH, p2wpkh({ pubkey }).output), pubkeys: [pubkey], signatures: [signature] };
    }
    case types.P2PKH: {
      const [signature, pubkey] = chunks as Uint8Array[];
      return { ...spent(types.P2PKH, p2pkh({ pubkey }).output), pubkeys: [pubkey], signatures: [signature] };
    }
    case types.P2PK: {
      const signatures = [chunks[0] as Uint8Array];
      return { ...spent(types.P2PK, script), pubkeys: script && expandOutput(script).pubkeys, signatures };
    }
    case types.P2MS: {
      const signatures = chunks.slice(1).map((chunk) => (isBytes(chunk) ? chunk : undefined));
      const { pubkeys, maxSignatures } = script ? expandOutput(script) : {};
      return { ...spent(types.P2MS, script), pubkeys, signatures, maxSignatures };
    }
    case types.P2SH: {
      const redeemScript = chunks.at(-1) as Uint8Array;
      const inner = expandInput(compile(chunks.slice(0, -1)), witness, redeemScript);
      const outer = spent(types.P2SH, p2sh({ redeem: { output: redeemScript } }).output);
      return { ...inner, ...outer, redeemScript, redeemScriptType: classify.output(redeemScript) };
    }
    case types.P2WSH: {
      const witnessScript = witness.at(-1)!;
      const inner = expandInput(compile(witness.slice(0, -1)), [], witnessScript);
      const outer = spent(types.P2WSH, p2wsh({ redeem: { output: witnessScript } }).output);
      return { ...inner, ...outer, witnessScript, witnessScriptType: classify.output(witnessScript) };
    }
    default:
      return spent(types.NONSTANDARD, scriptSig);
  }
}

const spent = (prevOutType: classify.ScriptType, prevOutScript?: Uint8Array): SigningRecord => ({
  prevOutType,
  prevOutScript,
});

/** The spending script is classified first, since an input that spends P2SH can have a witness, too. */
function classifySpending(scriptSig: Uint8Array, witness: Uint8Array[]): classify.ScriptType {
  const type = classify.input(scriptSig, true);
  return type === types.NONSTANDARD ? classify.witness(witness, true) : type;
}

/** Gives each signature of a finished P2SH multisig input the slot of the key that made it. */
export function fixMultisigOrder(record: SigningRecord, transaction: Transaction, vin: number): void {
  const { redeemScript, redeemScriptType, pubkeys, signatures } = record;
  if (redeemScriptType !== types.P2MS || !redeemScript || !pubkeys || !signatures) return;
  if (pubkeys.length === signatures.length) return;

  const unmatched = new Set(signatures);
  const isMadeBy = (pubkey: Uint8Array, encoded: Uint8Array) => {
    const { signature, hashType } = scriptSignature.decode(encoded);
    return ecc.verify(transaction.hashForSignature(vin, redeemScript, hashType), pubkey, signature);
  };
  record.signatures = pubkeys.map((pubkey) => {
    const match = [...unmatched].find((encoded) => encoded && isMadeBy(pubkey, encoded));
    unmatched.delete(match);
    return match;
  });
}
