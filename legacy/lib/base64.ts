const bytesOf = (base64: string) => Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));

/** For texts that were percent-encoded before they were encoded in Base64. */
export const b64_to_utf8 = (base64: string): string => decodeURIComponent(atob(base64));

export const convertStringToArrayBuffer = (base64: string): ArrayBuffer => bytesOf(base64).buffer;

export function convertArrayBufferToString(buffer: ArrayBuffer): string {
  let text = "";
  for (const byte of new Uint8Array(buffer)) text += String.fromCharCode(byte);
  return btoa(text);
}
