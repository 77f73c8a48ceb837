/** The output scripts of a fixed form, recognised by their bytes. */
import { opcodes as OPS } from "./opcodes";

/** A script's bytes, with null where any byte may stand. */
type Form = readonly (number | null)[];
const any = (count: number): null[] => Array(count).fill(null);

const P2PKH: Form = [OPS.OP_DUP, OPS.OP_HASH160, 20, ...any(20), OPS.OP_EQUALVERIFY, OPS.OP_CHECKSIG];
const P2SH: Form = [OPS.OP_HASH160, 20, ...any(20), OPS.OP_EQUAL];
const P2WPKH: Form = [OPS.OP_0, 20, ...any(20)];
const P2WSH: Form = [OPS.OP_0, 32, ...any(32)];
const keyCheck: Form = [OPS.OP_DUP, OPS.OP_HASH160, 20, ...any(20)];
const secretWay: Form = [OPS.OP_SHA256, 32, ...any(32), OPS.OP_EQUALVERIFY, ...keyCheck];
const lockWay: Form = [3, ...any(3), OPS.OP_CHECKLOCKTIMEVERIFY, OPS.OP_DROP, ...keyCheck];
const end: Form = [OPS.OP_ENDIF, OPS.OP_EQUALVERIFY, OPS.OP_CHECKSIG];
/** The first byte, OP_DUP, is not examined. */
const HTLC: Form = [null, OPS.OP_IF, ...secretWay, OPS.OP_ELSE, ...lockWay, ...end];

const matches = (form: Form) => (script: Uint8Array) =>
  script.length === form.length && form.every((byte, i) => byte === null || byte === script[i]);

export const isP2pkh = matches(P2PKH);
export const isP2sh = matches(P2SH);
export const isP2wpkh = matches(P2WPKH);
export const isP2wsh = matches(P2WSH);
export const isHtlc = matches(HTLC);
