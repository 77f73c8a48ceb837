/** Runs the scripts of one input as a node does: for the local network, and for tests that build transactions. */
import { sameBytes } from "./checks";
import { hash160, sha256 } from "./crypto";
import * as ecc from "./ecc";
import { isP2sh, isP2wpkh, isP2wsh } from "./scriptTemplates";
import { compile, decompile, number, OPS, signature as scriptSignature, toStack } from "./script";
import { Transaction, type TransactionOutput } from "./transaction";

type Stack = Uint8Array[];
type HashOf = (script: Uint8Array, hashType: number) => Uint8Array;

const isTrue = (item: Uint8Array | undefined) => Boolean(item?.some(Boolean));
const count = (item: Uint8Array) => item[0] ?? 0;
/** Smaller lock times are block heights, all others Unix times. */
const FIRST_TIME = 500_000_000;
const isHeight = (lock: number) => lock < FIRST_TIME;
const bool = (value: boolean) => Uint8Array.from(value ? [1] : []);

/** Whether the input may spend the output. */
export function verifyInput(tx: Transaction, vin: number, spent: TransactionOutput): boolean {
  const { script: scriptSig, witness } = tx.ins[vin];
  const legacyHash: HashOf = (script, hashType) => tx.hashForSignature(vin, script, hashType);
  const witnessHash: HashOf = (script, hashType) => tx.hashForWitnessV0(vin, script, spent.value, hashType);

  const isUnlocked = (lock: number) =>
    lock >= 0 &&
    isHeight(lock) === isHeight(tx.locktime) &&
    lock <= tx.locktime &&
    tx.ins[vin].sequence !== Transaction.DEFAULT_SEQUENCE;

  const stack = toStack(scriptSig);
  let program = spent.script;
  if (isP2sh(program)) {
    const redeemScript = stack.at(-1);
    if (!redeemScript || !run(program, [...stack], legacyHash, isUnlocked)) return false;
    stack.pop();
    program = redeemScript;
  }
  if (isP2wpkh(program)) {
    const keyHash = program.slice(2);
    const script = compile([OPS.OP_DUP, OPS.OP_HASH160, keyHash, OPS.OP_EQUALVERIFY, OPS.OP_CHECKSIG]);
    return run(script, [...witness], witnessHash, isUnlocked);
  }
  if (isP2wsh(program)) {
    const witnessScript = witness.at(-1);
    if (!witnessScript || !sameBytes(sha256(witnessScript), program.slice(2))) return false;
    return run(witnessScript, witness.slice(0, -1), witnessHash, isUnlocked);
  }
  return run(program, stack, legacyHash, isUnlocked);
}

function run(script: Uint8Array, stack: Stack, hashOf: HashOf, isUnlocked: (lock: number) => boolean): boolean {
  const pop = () => {
    const item = stack.pop();
    if (!item) throw new Error("The stack is empty");
    return item;
  };
  const isSigned = (encoded: Uint8Array, key: Uint8Array) => {
    const { signature, hashType } = scriptSignature.decode(encoded);
    return ecc.verify(hashOf(script, hashType), key, signature, true);
  };
  /** For each open `OP_IF`: whether the script is in the branch that runs. */
  const branches: boolean[] = [];

  for (const chunk of decompile(script)!) {
    if (chunk === OPS.OP_ELSE) branches.push(!branches.pop());
    else if (chunk === OPS.OP_ENDIF) branches.pop();
    else if (branches.includes(false)) continue;
    else if (typeof chunk !== "number" || chunk <= OPS.OP_16) stack.push(...toStack([chunk]));
    else if (chunk === OPS.OP_IF) branches.push(isTrue(pop()));
    else if (chunk === OPS.OP_DUP) stack.push(stack.at(-1)!);
    else if (chunk === OPS.OP_IFDUP) stack.push(...stack.slice(-1).filter(isTrue));
    else if (chunk === OPS.OP_DROP) pop();
    else if (chunk === OPS.OP_HASH160) stack.push(hash160(pop()));
    else if (chunk === OPS.OP_SHA256) stack.push(sha256(pop()));
    else if (chunk === OPS.OP_EQUAL) stack.push(bool(sameBytes(pop(), pop())));
    else if (chunk === OPS.OP_EQUALVERIFY) {
      if (!sameBytes(pop(), pop())) return false;
    } else if (chunk === OPS.OP_CHECKLOCKTIMEVERIFY) {
      if (!isUnlocked(number.decode(stack.at(-1)!, 5))) return false; // the lock stays on the stack
    } else if (chunk === OPS.OP_CHECKSIG) {
      const key = pop();
      stack.push(bool(isSigned(pop(), key)));
    } else if (chunk === OPS.OP_CHECKMULTISIG) {
      const keys = Array.from({ length: count(pop()) }, pop);
      const signatures = Array.from({ length: count(pop()) }, pop);
      pop(); // an extra item, due to an old bug that is part of the protocol
      while (signatures.length && keys.length) if (isSigned(signatures[0], keys.shift()!)) signatures.shift();
      stack.push(bool(signatures.length === 0));
    } else throw new Error(`Opcode ${chunk} is not supported here`);
  }
  return isTrue(stack.at(-1));
}
