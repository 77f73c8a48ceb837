/**
 * The key that two people share for one block of the chain. It comes from the twelve published key pairs of both, weighted
 * by hashes over the keys of everybody who takes part, so that both sides reach it without exchanging anything.
 */
import { mulAddUnsafe } from "@noble/curves/abstract/curve.js";
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { pbkdf2 } from "@noble/hashes/pbkdf2.js";
import { sha256, sha512 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { settings } from "#shared/config/settings";
import { sha224Digest } from "#shared/lib/chatIdentifiers";
import { AesSiv } from "./aesSiv";
import type { MemberKeys } from "./types";

export const HCRYPTO_KEY_COUNT = 12;

const { Point } = secp256k1;
const order = Point.Fn.ORDER;

export interface PairKeyRequest {
  /** Everybody who takes part, the own account included, in the order that all of them use. */
  users: Pick<MemberKeys, "id" | "keys">[];
  myId: string;
  /** The own twelve private keys in hex. */
  privateKeys: string[];
  targetUserId: string;
  block: number;
}

/** What the keys of one group of people have in common for one block. */
interface Circle {
  weights: bigint[];
  /** The own private keys, weighted and added. */
  scalar: bigint;
  ciphers: Map<string, AesSiv>;
}

const MAX_CIRCLES = 128;
const circles = new Map<string, Circle>();

/** The cipher under the key shared with `targetUserId`; throws "emptykey" for somebody who takes no part. */
export function pairCipher({ users, myId, privateKeys, targetUserId, block }: PairKeyRequest): AesSiv {
  const target = users.find(({ id }) => id === targetUserId);
  if (!target || targetUserId === myId) throw new Error("emptykey");

  const name = [myId, block, ...users.map(({ id }) => id), keysDigest(users)].join("|");
  let circle = circles.get(name);
  if (!circle) {
    const weights = indexHashes(users, block);
    const scalar = privateKeys.reduce((sum, key, i) => (sum + BigInt(`0x${key}`) * weights[i]) % order, 0n);
    circle = { weights, scalar, ciphers: new Map() };
    if (circles.size >= MAX_CIRCLES) circles.delete(circles.keys().next().value!);
    circles.set(name, circle);
  }

  let cipher = circle.ciphers.get(targetUserId);
  if (!cipher) {
    const points = target.keys.slice(0, HCRYPTO_KEY_COUNT).map((key) => Point.fromHex(key));
    const shared = mulAddUnsafe(Point, points, circle.weights).multiply(circle.scalar);
    const key = pbkdf2(sha512, shared.toHex(true), settings.hcryptoSalt, { c: 64, dkLen: 32 });
    circle.ciphers.set(targetUserId, (cipher = new AesSiv(key)));
  }
  return cipher;
}

/** One weight for each of the twelve key positions. */
function indexHashes(users: PairKeyRequest["users"], block: number): bigint[] {
  return Array.from({ length: HCRYPTO_KEY_COUNT }, (_, i) => {
    const text = users.map(({ keys }) => keys[i]).join("") + block;
    const hash = pbkdf2(sha256, bytesToHex(sha224Digest(text)), settings.hcryptoSalt, { c: 1, dkLen: 32 });
    return BigInt(`0x${bytesToHex(hash)}`) % order;
  });
}

/** People may publish other keys; a key made with the former ones must not be found then. */
const keysDigest = (users: PairKeyRequest["users"]) =>
  bytesToHex(sha256(utf8ToBytes(users.map(({ keys }) => keys.join()).join(";"))));
