/** Verifies the signatures of requests to proxies and of registrations at the notification socket. */
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { payments } from "#entities/platform/chain/index";

/** The scope of a signature: all proxies, or one session with a proxy. */
export const SCOPE = "halvoraproxy";
export const SESSION = "local-session";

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

/** Describes what is wrong with a signature. Undefined if it is valid. */
export function signatureProblem(value: unknown, scopes = [SCOPE]): string | undefined {
  if (!isSignature(value)) return "no complete signature";
  const nonce = /^date=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z,exp=360,s=([\da-f]+)$/.exec(value.nonce);
  if (!nonce) return `malformed nonce "${value.nonce}"`;
  const scope = Buffer.from(nonce[1], "hex").toString();
  if (!scopes.includes(scope)) return `signed for another scope: ${scope}`;
  try {
    const publicKey = Buffer.from(value.pubkey, "hex");
    if (payments.p2pkh({ pubkey: publicKey }).address !== value.address) return "the key belongs to another address";
    const signed = Buffer.from(value.nonce);
    return secp256k1.verify(Buffer.from(value.signature, "hex"), signed, publicKey) ? undefined : "wrong signature";
  } catch (error) {
    return (error as Error).message;
  }
}

/** Expired signatures are accepted, but cause a warning. */
export function isExpired({ nonce }: RequestSignature, now = Date.now()): boolean {
  return Math.abs(now - Date.parse(nonce.slice("date=".length, nonce.indexOf(",")))) > 360_000;
}
