/** Finds out from the given scripts what the signature of an input must cover, and which keys can make it. */
import { sameBytes } from "../checks";
import { types } from "../classify";
import { p2pkh, p2sh, p2wsh } from "../payments/index";
import { toASM } from "../script";
import { expandOutput, type Signers } from "./expand";
import type { SigningRecord } from "./signingRecord";

export function prepareInput(
  record: SigningRecord,
  ownKey: Uint8Array,
  redeemScript?: Uint8Array,
  witnessScript?: Uint8Array,
): SigningRecord {
  if (redeemScript && witnessScript) return prepareNested(record, ownKey, redeemScript, witnessScript);
  if (redeemScript) return prepareRedeem(record, ownKey, redeemScript);
  if (witnessScript) {
    const output = p2wsh({ redeem: { output: witnessScript } }).output!;
    expectSame(record.prevOutScript, output, "Witness script inconsistent with prevOutScript");
    return {
      ...signWitnessScript(witnessScript, ownKey, "P2WSH(P2WPKH) is a consensus failure"),
      prevOutScript: output,
      prevOutType: types.P2WSH,
    };
  }
  if (record.prevOutScript && record.prevOutType) return prepareOutput(record.prevOutScript, ownKey);
  return prepareOutput(p2pkh({ pubkey: ownKey }).output!, ownKey);
}

/** P2SH that holds P2WSH. */
function prepareNested(
  record: SigningRecord,
  ownKey: Uint8Array,
  redeemScript: Uint8Array,
  witnessScript: Uint8Array,
): SigningRecord {
  const program = p2wsh({ redeem: { output: witnessScript } }).output!;
  expectSame(redeemScript, program, "Witness script inconsistent with prevOutScript");
  const output = p2sh({ redeem: { output: redeemScript } }).output!;
  expectSame(record.prevOutScript, output, "Redeem script inconsistent with prevOutScript");
  return {
    ...signWitnessScript(witnessScript, ownKey, "P2SH(P2WSH(P2WPKH)) is a consensus failure"),
    redeemScript,
    redeemScriptType: types.P2WSH,
    prevOutScript: output,
    prevOutType: types.P2SH,
  };
}

function prepareRedeem(record: SigningRecord, ownKey: Uint8Array, redeemScript: Uint8Array): SigningRecord {
  const output = p2sh({ redeem: { output: redeemScript } }).output!;
  if (record.prevOutScript && record.prevOutType !== types.P2SH) throw new Error("PrevOutScript must be P2SH");
  expectSame(record.prevOutScript, output, "Redeem script inconsistent with prevOutScript");
  const signers = expandOutput(redeemScript, ownKey);
  expectKeys(signers, redeemScript, " as redeemScript");
  return {
    ...signing(signers, redeemScript, ownKey),
    redeemScript,
    redeemScriptType: signers.type,
    prevOutScript: output,
    prevOutType: types.P2SH,
  };
}

function prepareOutput(output: Uint8Array, ownKey: Uint8Array): SigningRecord {
  const signers = expandOutput(output, ownKey);
  if (signers.type === types.P2SH) throw new Error(`PrevOutScript is ${signers.type}, requires redeemScript`);
  if (signers.type === types.P2WSH) throw new Error(`PrevOutScript is ${signers.type}, requires witnessScript`);
  expectKeys(signers, output, "");
  return { ...signing(signers, output, ownKey), prevOutScript: output, prevOutType: signers.type };
}

function signWitnessScript(witnessScript: Uint8Array, ownKey: Uint8Array, consensusFailure: string): SigningRecord {
  const signers = expandOutput(witnessScript, ownKey);
  expectKeys(signers, witnessScript, " as witnessScript");
  if (signers.type === types.P2WPKH) throw new Error(consensusFailure);
  return {
    ...signing(signers, witnessScript, ownKey),
    hasWitness: true,
    witnessScript,
    witnessScriptType: signers.type,
  };
}

/** For P2WPKH, BIP143 signs the P2PKH script of the key in place of the output script. */
function signing({ type, ...signers }: Signers, script: Uint8Array, ownKey: Uint8Array): SigningRecord {
  const isKeyProgram = type === types.P2WPKH;
  const signScript = isKeyProgram ? p2pkh({ pubkey: ownKey }).output : script;
  return { ...signers, signScript, signType: type, hasWitness: isKeyProgram };
}

function expectKeys(signers: Signers, script: Uint8Array, role: string): void {
  if (!signers.pubkeys) throw new Error(`${signers.type} not supported${role} (${toASM(script)})`);
}

function expectSame(known: Uint8Array | undefined, expected: Uint8Array, message: string): void {
  if (known && !sameBytes(known, expected)) throw new Error(message);
}
