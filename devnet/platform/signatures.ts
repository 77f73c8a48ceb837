/** The proof of identity that comes with signed requests and with a registration at the notification socket. */
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { payments } from "../../legacy/chain/index.ts";

/** The scope of all proxies; their `session` repeats it. */
export const SCOPE = "halvoraproxy";
const SCOPE_HEX = Buffer.from(SCOPE).toString("hex");

export interface RequestSignature {
  nonce: string;
  signature: string;
  pubkey: string;
  address: string;
  v: number;
}

const isSignature = (value: any): value is RequestSignature =>
  typeof value === "object" &&
  value !== null &&
  ["nonce", "signature", "pubkey", "address"].every((field) => typeof value[field] === "string") &&
  value.v === 1;

/** Says what is wrong with a signature, or nothing. */
export function signatureProblem(value: unknown): string | undefined {
  if (!isSignature(value)) return "no complete signature";
  const nonce = /^date=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z,exp=360,s=([\da-f]+)$/.exec(value.nonce);
  if (!nonce) return `malformed nonce "${value.nonce}"`;
  if (nonce[1] !== SCOPE_HEX) return `signed for another scope: ${nonce[1]}`;
  try {
    const publicKey = Buffer.from(value.pubkey, "hex");
    if (payments.p2pkh({ pubkey: publicKey }).address !== value.address) return "the key belongs to another address";
    const signed = Buffer.from(value.nonce);
    return secp256k1.verify(Buffer.from(value.signature, "hex"), signed, publicKey) ? undefined : "wrong signature";
  } catch (error) {
    return (error as Error).message;
  }
}

/** Old signatures are accepted, but told of. */
export function isExpired({ nonce }: RequestSignature, now = Date.now()): boolean {
  return Math.abs(now - Date.parse(nonce.slice("date=".length, nonce.indexOf(",")))) > 360_000;
}
