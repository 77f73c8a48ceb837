/** Telling names that people can read from ids and hashes. */
import { accountHexId } from "#shared/lib/chatIdentifiers";
import { hexDecodeName } from "#shared/lib/hexName";

/**
 * The text behind a hex name, when it reads like a chain address. Decoding passes over an odd digit and takes capitals, so only
 * a whole name counts: else anybody could sign up as somebody else, with one digit more.
 */
function decodedName(hex: string): string | undefined {
  const text = hexDecodeName(hex);
  return /^([0-9a-f]{2})+$/.test(hex) && /^[a-z0-9]+$/i.test(text) ? text : undefined;
}

const shortened = (hex: string) => (hex.length > 16 ? `${hex.slice(0, 8)}…` : hex);

/** The chain address behind a Matrix user id, or the user name as it is when none stands behind it. */
export function addressFromMatrixId(userId: string): string {
  const name = accountHexId(userId);
  return decodedName(name) ?? name;
}

/** The text with Matrix user ids and long hex words replaced by the names that they stand for, or shortened. */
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
  /^(?=.*(\d|[a-z][A-Z]))[a-zA-Z0-9]{20,}$/, // an address, and no long word
];

export function looksLikeHashName(name?: string | null): boolean {
  return !name || name.length < 2 || HASH_SHAPES.some((shape) => shape.test(name));
}

/** Whether the name of a one-to-one room can be shown as it is. */
export function isUsableRoomName(name?: string | null, peerAddress?: string): boolean {
  return !!name && name.length >= 2 && !/^[#!@]|^[0-9a-f]+$/i.test(name) && name !== peerAddress;
}

/** Whether a user's display name is one, and not a Matrix user id or a hex name. */
export function isUsableDisplayName(name?: string | null): name is string {
  return !!name && !/^@[^:]+:.|^[0-9a-f]{20,}$/i.test(name);
}
