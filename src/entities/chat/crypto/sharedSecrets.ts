/**
 * The key that two people share for one block of the chain. It comes from the twelve published key pairs of both, weighted
 * by hashes over the keys of everybody who takes part, so that both sides reach it without exchanging anything. Computing
 * one takes some 10 ms.
 */
import { mulAddUnsafe } from "@noble/curves/abstract/curve.js";
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { pbkdf2 } from "@noble/hashes/pbkdf2.js";
import { sha256, sha512 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { settings } from "#shared/config/settings";
import { sha224Digest } from "#entities/chat/directRoomAlias";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { HCRYPTO_KEY_COUNT, INVALID_KEYS_OF } from "./keyCount";
import type { MemberKeys } from "./types";

const { Point } = secp256k1;
const order = Point.Fn.ORDER;

export interface SharedSecretsRequest {
  /** Everybody who takes part, the own account included, in the order that all of them use. */
  users: Pick<MemberKeys, "id" | "keys">[];
  /** The own twelve private keys in hex. */
  privateKeys: string[];
  block: number;
  /** With whom the keys are shared: some of `users`. */
  targetUserIds: string[];
}

/** The 32-byte key shared with each target. */
export async function computeSharedSecrets(request: SharedSecretsRequest): Promise<Record<string, Uint8Array>> {
  const { users, privateKeys, block, targetUserIds } = request;
  const weights = indexHashes(users, block);
  const scalar = privateKeys.reduce((sum, key, i) => (sum + BigInt(`0x${key}`) * weights[i]) % order, 0n);
  const keys: Record<string, Uint8Array> = {};
  for (const { id, keys: published } of users.filter((user) => targetUserIds.includes(user.id))) {
    await yieldToEventLoop(); // this may run on the page
    const sum = await weightedSum(published.slice(0, HCRYPTO_KEY_COUNT), weights).catch((cause: unknown) => {
      throw new Error(INVALID_KEYS_OF + id, { cause });
    });
    const shared = sum.multiply(scalar);
    keys[id] = pbkdf2(sha512, shared.toHex(true), settings.hcryptoSalt, { c: 64, dkLen: 32 });
  }
  return keys;
}

/** Whoever needs so many keys with one person reads a long history, and needs hundreds. */
const MANY_KEYS = 50;
const MAX_PEOPLE = 20;
/** Bits that one look into a table of multiples stands for. */
const TABLE_BITS = 6;
const people = new Map<string, { points: InstanceType<typeof Point>[]; uses: number }>();

/** With tables, which take a quarter of a second to make, it is done in less than half the time. */
async function weightedSum(published: string[], weights: bigint[]): Promise<InstanceType<typeof Point>> {
  const name = published.join();
  const person = people.get(name) ?? { points: published.map((key) => Point.fromHex(key)), uses: 0 };
  if (people.size >= MAX_PEOPLE) people.clear();
  people.set(name, person);
  const { points } = person;
  if (++person.uses < MANY_KEYS) return mulAddUnsafe(Point, points, weights);
  if (person.uses === MANY_KEYS) {
    for (const point of points) {
      point.precompute(TABLE_BITS, false);
      await yieldToEventLoop();
    }
  }
  return points.reduce((sum, point, i) => sum.add(point.multiplyUnsafe(weights[i])), Point.ZERO);
}

/** One weight for each of the twelve key positions. */
function indexHashes(users: SharedSecretsRequest["users"], block: number): bigint[] {
  return Array.from({ length: HCRYPTO_KEY_COUNT }, (_, i) => {
    const text = users.map(({ keys }) => keys[i]).join("") + block;
    const hash = pbkdf2(sha256, bytesToHex(sha224Digest(text)), settings.hcryptoSalt, { c: 1, dkLen: 32 });
    return BigInt(`0x${bytesToHex(hash)}`) % order;
  });
}
