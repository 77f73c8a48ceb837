/** Converts between user ids and chain addresses, and distinguishes readable names from ids and hashes. */
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import { accountHexId, matrixId } from "#entities/chat/identifiers";
import { hexDecodeName, hexEncodeName } from "#entities/platform/hexName";

/**
 * The chain address that a hex name encodes. Undefined for other texts. `hexDecodeName` would accept capitals and an odd number
 * of digits, which hex names don't have.
 */
function decodedName(hex: string): string | undefined {
  const text = hexDecodeName(hex);
  return /^([0-9a-f]{2})+$/.test(hex) && CHAIN_ADDRESS_PATTERN.test(text) ? text : undefined;
}

const shortened = (hex: string) => (hex.length > 16 ? `${hex.slice(0, 8)}…` : hex);

/** The chain address of a Matrix user. For users without one, the name at the home server. */
export function addressFromMatrixId(userId: string): string {
  const name = accountHexId(userId);
  return decodedName(name) ?? name;
}

/** The Matrix user id for an address. Also takes the names and ids of users without one. */
export function userIdOf(address: string): string {
  if (address.startsWith("@")) return address;
  return matrixId(CHAIN_ADDRESS_PATTERN.test(address) ? hexEncodeName(address) : address);
}

/** Replaces Matrix user ids and hex names in a text by chain addresses, and shortens other long hex words. */
export function humanizeHexIds(text: string): string {
  return text
    .replace(/@([0-9a-f]{20,}):\S+/gi, (_, hex: string) => decodedName(hex) ?? shortened(hex))
    .replace(/\b[0-9a-f]{40,}\b/gi, (hex) => decodedName(hex) ?? shortened(hex));
}

const HASH_SHAPES = [
  /^#?[0-9a-f]{16,}$/i,
  /^#[0-9a-f]{6,}(:.+)?$/i,
  /^#[0-9a-f]{6,}…/i,
  /^[a-z0-9]{8}…/i,
  /^@[0-9a-f]{20,}:/i,
  /^![a-z0-9]+:/i,
  /^(?=.*(\d|[a-z][A-Z]))[a-zA-Z0-9]{20,}$/, // an address, not a long word
];

export function looksLikeHashName(name?: string | null): boolean {
  return !name || name.length < 2 || HASH_SHAPES.some((shape) => shape.test(name));
}

/** Whether a user's name is a real one, not a Matrix user id, a hex name or an address, which may be shortened. */
export function isUsableDisplayName(name?: string | null): name is string {
  return !!name && !/^@[^:]+:.|^[0-9a-f]{20,}$|^[PT][1-9a-z]{7}(…|[1-9a-z]{26}$)/i.test(name);
}
