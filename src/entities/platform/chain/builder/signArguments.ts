/** The arguments of `sign` as an object. */
import { expectAmount, expectBytes } from "../checks";
import { types, type ScriptType } from "../classify";
import type { Network } from "../networks";
import type { SigningRecord } from "./signingRecord";

/** A key pair, or a hardware device that returns its public key on request. */
export interface InputSigner {
  /**
   * `isSigner` accepts a key here or the method below; either one is enough, but `sign` must be a
   * function in both cases.
   */
  publicKey?: Uint8Array;
  getPublicKey?(): Uint8Array;
  network?: Network;
  sign(hash: Uint8Array, lowR?: boolean): Uint8Array;
}

export interface TxbSignArg {
  /**
   * A key of `DEMANDS`, such as "p2sh-p2wpkh"; a name that is not in that table is refused.
   */
  prevOutScriptType: string;
  /** The index of the input. */
  vin: number;
  keyPair: InputSigner;
  redeemScript?: Uint8Array;
  hashType?: number;
  witnessValue?: number;
  witnessScript?: Uint8Array;
}

/**
 * A missing `recordedType` switches off the comparison with the record, and missing `needs`
 * switches off the checks of scripts and amount. An empty `needs` is different: it refuses all
 * three.
 */
interface Demands {
  recordedType?: ScriptType;
  /** The arguments that must be given; all others must be absent. */
  needs?: readonly ("witnessScript" | "redeemScript" | "witnessValue")[];
}

const DEMANDS: Record<string, Demands> = {
  p2pkh: { recordedType: types.P2PKH, needs: [] },
  p2pk: { recordedType: types.P2PK, needs: [] },
  p2wpkh: { recordedType: types.P2WPKH, needs: ["witnessValue"] },
  p2ms: { recordedType: types.P2MS, needs: [] },
  htlc: { recordedType: types.HTLC },
  "p2sh-htlc": {},
  "p2sh-p2wpkh": { recordedType: types.P2SH, needs: ["redeemScript", "witnessValue"] },
};
// Adds nine entries, three wrappings for each inner type. The recorded type is that of the
// outermost wrapping, as the spent output shows only a hash: "p2sh-p2wsh-p2pk" is therefore
// compared with `types.P2SH`.
for (const inner of ["p2pkh", "p2pk", "p2ms"]) {
  DEMANDS[`p2sh-${inner}`] = { recordedType: types.P2SH, needs: ["redeemScript"] };
  DEMANDS[`p2wsh-${inner}`] = { recordedType: types.P2WSH, needs: ["witnessScript", "witnessValue"] };
  const all = ["witnessScript", "redeemScript", "witnessValue"] as const;
  DEMANDS[`p2sh-p2wsh-${inner}`] = { recordedType: types.P2SH, needs: all };
}

const isSigner = (value: Partial<InputSigner> | null | undefined): boolean =>
  Boolean(value?.publicKey || typeof value?.getPublicKey === "function") && typeof value?.sign === "function";

/**
 * Throws a TypeError at the first argument that does not fit and changes nothing, so it can run
 * before a record is touched.
 */
export function checkSignArguments(given: TxbSignArg, records: readonly SigningRecord[]): void {
  const type = given.prevOutScriptType;
  // An own-property test, because a plain lookup of a name such as "constructor" would find an
  // inherited member instead of undefined.
  const demands = Object.hasOwn(DEMANDS, type) ? DEMANDS[type] : undefined;
  if (!demands) throw new TypeError(`Unknown prevOutScriptType "${type}"`);
  if (typeof given.vin !== "number") throw new TypeError("sign must include vin parameter as Number (input index)");
  if (!isSigner(given.keyPair)) throw new TypeError("sign must include keyPair parameter as Signer interface");
  if (given.hashType !== undefined && typeof given.hashType !== "number")
    throw new TypeError("sign hashType parameter must be a number");

  // The types are compared only when both are known. An input whose type has not been recorded yet
  // passes.
  const recorded = records[given.vin]?.prevOutType;
  if (recorded && demands.recordedType && recorded !== demands.recordedType)
    throw new TypeError(`input #${given.vin} is not of type ${type}: ${recorded}`);

  if (!demands.needs) return;
  for (const name of ["witnessScript", "redeemScript", "witnessValue"] as const) {
    // Null counts as absent, but an amount of 0 counts as given. So "p2wpkh" with `witnessValue` 0
    // passes, while adding a `redeemScript` gives "p2wpkh requires NO redeemScript".
    const isGiven = given[name] !== undefined && given[name] !== null;
    if (!demands.needs.includes(name)) {
      if (isGiven) throw new TypeError(`${type} requires NO ${name}`);
      continue;
    }
    if (!isGiven) throw new TypeError(`${type} requires ${name}`);
    if (name === "witnessValue") expectAmount(given[name], name);
    else expectBytes(given[name], name);
  }
}
