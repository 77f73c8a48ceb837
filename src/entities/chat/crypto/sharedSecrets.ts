/**
 * Computes the secret that two people share for one block of the chain: static Diffie-Hellman on the curve secp256k1
 * (SEC 1 and 2), without forward secrecy, since no key is temporary. It differs from the standard: each person has twelve
 * published key pairs, which are added up, weighted by hashes over the block and the keys of all participants. One secret
 * takes about 10 ms.
 */
import { mulAddUnsafe } from "@noble/curves/abstract/curve.js";
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { pbkdf2 } from "@noble/hashes/pbkdf2.js";
import { sha256, sha512 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { settings } from "#shared/config/settings";
import { sha224Digest } from "#entities/chat/directRoomAlias";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { HCRYPTO_KEY_COUNT, INVALID_KEYS_OF } from "./publishedKeys";
import type { MemberKeys } from "./types";

const { Point } = secp256k1;
const order = Point.Fn.ORDER;

export interface SharedSecretsRequest {
  /** All participants, the account itself included, in the order that all of them use. */
  users: Pick<MemberKeys, "id" | "keys">[];
  /** The account's twelve private keys in hex. */
  privateKeys: string[];
  block: number;
  /** The other sides of the secrets: some of `users`. */
  targetUserIds: string[];
}

/** Returns a 32-byte secret for each target. */
export async function computeSharedSecrets(request: SharedSecretsRequest): Promise<Record<string, Uint8Array>> {
  const { users, privateKeys, block, targetUserIds } = request;
  const weights = keyWeights(users, block);
  const scalar = privateKeys.reduce((sum, key, i) => (sum + BigInt(`0x${key}`) * weights[i]) % order, 0n);
  const secrets: Record<string, Uint8Array> = {};
  for (const { id, keys: published } of users.filter((user) => targetUserIds.includes(user.id))) {
    await yieldToEventLoop(); // this may run on the page
    const sum = await weightedSum(published.slice(0, HCRYPTO_KEY_COUNT), weights).catch((cause: unknown) => {
      throw new Error(INVALID_KEYS_OF + id, { cause });
    });
    const shared = sum.multiply(scalar);
    secrets[id] = pbkdf2(sha512, shared.toHex(true), settings.hcryptoSalt, { c: 64, dkLen: 32 });
  }
  return secrets;
}

/** After so many secrets with one person, the user probably reads a long history, and will need hundreds more. */
const PRECOMPUTE_AFTER_USES = 50;
const MAX_CACHED_PEOPLE = 20;
/** The window size of the precomputed tables in bits. */
const WINDOW_BITS = 6;
/** By a person's published keys. */
const people = new Map<string, { points: InstanceType<typeof Point>[]; uses: number }>();

/** Precomputed tables take a quarter of a second, and halve the time of each further sum. */
async function weightedSum(published: string[], weights: bigint[]): Promise<InstanceType<typeof Point>> {
  const name = published.join();
  const person = people.get(name) ?? { points: published.map((key) => Point.fromHex(key)), uses: 0 };
  if (people.size >= MAX_CACHED_PEOPLE) people.clear();
  people.set(name, person);
  const { points } = person;
  if (++person.uses < PRECOMPUTE_AFTER_USES) return mulAddUnsafe(Point, points, weights);
  if (person.uses === PRECOMPUTE_AFTER_USES) {
    for (const point of points) {
      point.precompute(WINDOW_BITS, false);
      await yieldToEventLoop();
    }
  }
  return points.reduce((sum, point, i) => sum.add(point.multiplyUnsafe(weights[i])), Point.ZERO);
}

/** One weight for each of the twelve key pairs. */
function keyWeights(users: SharedSecretsRequest["users"], block: number): bigint[] {
  return Array.from({ length: HCRYPTO_KEY_COUNT }, (_, i) => {
    const text = users.map(({ keys }) => keys[i]).join("") + block;
    const hash = pbkdf2(sha256, bytesToHex(sha224Digest(text)), settings.hcryptoSalt, { c: 1, dkLen: 32 });
    return BigInt(`0x${bytesToHex(hash)}`) % order;
  });
}
