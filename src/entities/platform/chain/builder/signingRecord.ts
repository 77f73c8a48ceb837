import type { ScriptType } from "../classify";
import type { HtlcRecord } from "../payments/index";

/** The builder's data about one input. Fields are undefined until they are known. */
export interface SigningRecord {
  /** The output that is spent, and its type. */
  prevOutScript?: Uint8Array;
  prevOutType?: ScriptType;
  /** Its amount, which SegWit signatures cover. */
  value?: number;
  htlc?: HtlcRecord;
  redeemScript?: Uint8Array;
  redeemScriptType?: ScriptType;
  witnessScript?: Uint8Array;
  witnessScriptType?: ScriptType;
  /** The script that a signature covers. */
  signScript?: Uint8Array;
  signType?: ScriptType;
  /** Whether signatures are made over the hash of BIP143. */
  hasWitness?: boolean;
  /** In the order in which they must sign; `signatures` has a slot for each. */
  pubkeys?: Uint8Array[];
  /** DER and hash type, as in scripts. */
  signatures?: (Uint8Array | undefined)[];
  /** The m of an m-of-n multisig. */
  maxSignatures?: number;
}

export const existingSignatures = (record: SigningRecord): Uint8Array[] =>
  (record.signatures ?? []).filter((signature) => signature !== undefined);

export function canSign(record: SigningRecord): boolean {
  const hasSlots = Boolean(record.pubkeys?.length) && record.pubkeys!.length === record.signatures?.length;
  const knowsScript = Boolean(record.signScript && record.signType);
  return knowsScript && hasSlots && (!record.hasWitness || record.value !== undefined);
}
