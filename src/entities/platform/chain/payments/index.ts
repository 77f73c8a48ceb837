export { embed } from "./embed";
export { htlc, type HtlcRecord } from "./htlc";
export { p2ms, p2pk, p2pkh, p2wpkh } from "./keys";
export { p2sh, p2wsh } from "./scripts";
export type { Payment } from "./payment";
