/** Builds the input script and the witness from keys and signatures. */
import { types, type ScriptType } from "../classify";
import { htlc, p2ms } from "../payments/index";
import { compile, decompile, OPS, toStack } from "../script";
import { existingSignatures, type SigningRecord } from "./signingRecord";

export interface Spending {
  script: Uint8Array;
  witness: Uint8Array[];
}

const EMPTY = new Uint8Array();

/** Undefined while signatures are missing. */
export function finishInput(
  type: ScriptType | undefined,
  record: SigningRecord,
  allowIncomplete: boolean,
): Spending | undefined {
  const pubkey = record.pubkeys?.[0];
  const signature = record.signatures?.[0];
  switch (type) {
    case types.P2PKH:
      return signature && pubkey && { script: compile([signature, pubkey]), witness: [] };
    case types.P2WPKH:
      return signature && pubkey && { script: EMPTY, witness: [signature, pubkey] };
    case types.P2PK:
      return signature && { script: compile([signature]), witness: [] };
    case types.HTLC:
      return signature && pubkey && { script: htlc({ signature, pubkey, htlc: record.htlc }).input!, witness: [] };
    case types.P2MS:
      return finishMultisig(record, allowIncomplete);
    case types.P2SH: {
      const inner = finishInput(record.redeemScriptType, record, allowIncomplete);
      return inner && { ...inner, script: compile([...decompile(inner.script)!, record.redeemScript!]) };
    }
    case types.P2WSH: {
      const inner = finishInput(record.witnessScriptType, record, allowIncomplete);
      return inner && { script: EMPTY, witness: [...toStack(inner.script), record.witnessScript!] };
    }
    default:
      return undefined;
  }
}

function finishMultisig(record: SigningRecord, allowIncomplete: boolean): Spending | undefined {
  const { pubkeys, maxSignatures: m } = record;
  const existing = existingSignatures(record);
  if (!existing.length || (m && !allowIncomplete && existing.length < m)) return undefined;
  // OP_0 stands for missing signatures
  const isIncomplete = allowIncomplete && existing.length !== m;
  const signatures = isIncomplete ? record.signatures!.map((signature) => signature ?? OPS.OP_0) : existing;
  return { script: p2ms({ m, pubkeys, signatures }, { allowIncomplete: isIncomplete }).input!, witness: [] };
}
