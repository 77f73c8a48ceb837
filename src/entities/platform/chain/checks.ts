/** Checks of arguments. Their errors name what was expected and never show the value: it may be a secret. */
import { isBytes } from "@noble/hashes/utils.js";

/** 21 million coins in base units: more than can ever exist. */
const MAX_AMOUNT = 21e14;

export function expectBytes(value: unknown, name: string, length?: number): asserts value is Uint8Array {
  if (!isBytes(value)) throw new TypeError(`Expected bytes for ${name}`);
  if (length !== undefined && value.length !== length)
    throw new TypeError(`Expected ${length} bytes for ${name}, got ${value.length}`);
}

export const isUint32 = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 0xffffffff;

export function expectUint32(value: unknown, name: string): asserts value is number {
  if (!isUint32(value)) throw new TypeError(`Expected an unsigned 32-bit integer for ${name}`);
}

export function expectAmount(value: unknown, name: string): asserts value is number {
  if (!Number.isInteger(value) || (value as number) < 0 || (value as number) > MAX_AMOUNT)
    throw new TypeError(`Expected an amount from 0 to ${MAX_AMOUNT} for ${name}`);
}

export const sameBytes = (a: Uint8Array, b: Uint8Array): boolean =>
  a.length === b.length && a.every((byte, i) => byte === b[i]);
