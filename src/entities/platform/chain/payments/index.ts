export { embed } from "./embed.ts";
export { htlc, type HtlcRecord } from "./htlc.ts";
export { p2ms, p2pk, p2pkh, p2wpkh } from "./keys.ts";
export { p2sh, p2wsh } from "./scripts.ts";
export type { Payment } from "./payment.ts";
