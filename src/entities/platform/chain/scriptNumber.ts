/** Numbers in scripts: little-endian, as short as possible, the sign in the top bit of the last byte. */
export function encode(value: number): Uint8Array {
  const bytes: number[] = [];
  for (let rest = Math.abs(value); rest > 0; rest = Math.floor(rest / 256)) bytes.push(rest % 256);
  if (bytes.length && bytes[bytes.length - 1] & 0x80) bytes.push(0);
  if (value < 0) bytes[bytes.length - 1] |= 0x80;
  return Uint8Array.from(bytes);
}

export function decode(bytes: Uint8Array, maxLength = 4, minimal = true): number {
  if (bytes.length > maxLength) throw new TypeError("Script number overflow");
  if (bytes.length === 0) return 0;
  const last = bytes[bytes.length - 1];
  if (minimal && (last & 0x7f) === 0 && (bytes.length === 1 || (bytes[bytes.length - 2] & 0x80) === 0))
    throw new Error("Non-minimally encoded script number");
  const size = [...bytes].reduce((sum, byte, i) => sum + (i === bytes.length - 1 ? byte & 0x7f : byte) * 256 ** i, 0);
  return last & 0x80 ? -size : size;
}
