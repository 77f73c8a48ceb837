/** Recognises standard output scripts: their bytes match a template. */
import { opcodes as OPS } from "./opcodes";

/** The bytes of a script, with null for any byte. */
type Template = readonly (number | null)[];
const anyBytes = (count: number): null[] => Array(count).fill(null);

const P2PKH: Template = [OPS.OP_DUP, OPS.OP_HASH160, 20, ...anyBytes(20), OPS.OP_EQUALVERIFY, OPS.OP_CHECKSIG];
const P2SH: Template = [OPS.OP_HASH160, 20, ...anyBytes(20), OPS.OP_EQUAL];
const P2WPKH: Template = [OPS.OP_0, 20, ...anyBytes(20)];
const P2WSH: Template = [OPS.OP_0, 32, ...anyBytes(32)];
const keyCheck: Template = [OPS.OP_DUP, OPS.OP_HASH160, 20, ...anyBytes(20)];
const hashlockBranch: Template = [OPS.OP_SHA256, 32, ...anyBytes(32), OPS.OP_EQUALVERIFY, ...keyCheck];
const timelockBranch: Template = [3, ...anyBytes(3), OPS.OP_CHECKLOCKTIMEVERIFY, OPS.OP_DROP, ...keyCheck];
const end: Template = [OPS.OP_ENDIF, OPS.OP_EQUALVERIFY, OPS.OP_CHECKSIG];
/** The first byte may differ: see `payments/htlc.ts`. */
const HTLC: Template = [null, OPS.OP_IF, ...hashlockBranch, OPS.OP_ELSE, ...timelockBranch, ...end];

const matches = (template: Template) => (script: Uint8Array) =>
  script.length === template.length && template.every((byte, i) => byte === null || byte === script[i]);

export const isP2pkh = matches(P2PKH);
export const isP2sh = matches(P2SH);
export const isP2wpkh = matches(P2WPKH);
export const isP2wsh = matches(P2WSH);
export const isHtlc = matches(HTLC);
