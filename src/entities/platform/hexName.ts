/**
 * Encodes a chain address, or another text, as lower-case hexadecimal digits for use in a Matrix user name. 848 is
 * subtracted from code units above 255, so that the Cyrillic letters from "А" to "я" fit into two digits as well.
 */
const SHIFT = 848;

export function hexEncodeName(text: string): string {
  let hex = "";
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    hex += (unit > 255 ? unit - SHIFT : unit).toString(16).padStart(2, "0");
  }
  return hex;
}

const decoded = new Map<string, string>();

export function hexDecodeName(hex: string): string {
  const known = decoded.get(hex);
  if (known !== undefined) return known;
  let text = "";
  for (let i = 0; i + 1 < hex.length; i += 2) {
    const unit = parseInt(hex.slice(i, i + 2), 16) || 0;
    text += String.fromCharCode(unit >= 128 ? unit + SHIFT : unit);
  }
  decoded.set(hex, text);
  return text;
}
