/**
 * Matrix user ids, the list of home servers, and the base64 text of encrypted messages. Hex names are in hexName.ts, aliases
 * of one-to-one rooms in directRoomAlias.ts.
 */
import { storeIfSpace } from "#shared/lib/storage/storageQuota";
import { base64 } from "@scure/base";
import { settings } from "#shared/config/settings";

/** The default home server first, then its mirrors; each a host or a full URL (see `serverUrl`). */
export const MATRIX_HOSTS: readonly string[] = [settings.matrixHost, ...settings.matrixMirrors];

const serverNameKey = `matrix_server_name:${hostFromUrl(settings.matrixHost)}`;

/**
 * The server name in every user id and room alias, whichever of the home servers is in use. It often differs from the host
 * name, and is known for certain after the first sign-in.
 */
export let DEFAULT_MATRIX_HOST =
  globalThis.localStorage?.getItem(serverNameKey) || settings.matrixServerName || hostFromUrl(settings.matrixHost);

/** `userId`: the id that the server returned at a sign-in. */
export function learnServerName(userId: string): void {
  const name = userId.slice(userId.indexOf(":") + 1);
  if (name === DEFAULT_MATRIX_HOST) return;
  DEFAULT_MATRIX_HOST = name;
  storeIfSpace(serverNameKey, name);
}

export function hostFromUrl(url: string): string {
  return url.replace(/^https?:\/\//, "").replace(/\/+$/, "");
}

/** The list with the given server, known or not, moved to the front. */
export function orderHostsFrom(host: string, hosts: readonly string[] = MATRIX_HOSTS): string[] {
  const isSame = (other: string) => hostFromUrl(other) === hostFromUrl(host);
  return [hosts.find(isSame) ?? host, ...hosts.filter((other) => !isSame(other))];
}

/** The user name in a Matrix user id; for an account this is the hex name of its chain address. */
export function matrixIdLocalPart(userId?: string | null): string {
  return (userId ?? "").split(":", 1)[0].replace("@", "");
}

/**
 * The hex name of an account, from its Matrix id or from the hex name itself. The id of another server's user is returned
 * unchanged, so that "@same-name:elsewhere" is never taken for the account.
 */
export function accountHexId(userId: string): string {
  const server = userId.indexOf(":");
  return server < 0 || userId.slice(server + 1) === DEFAULT_MATRIX_HOST ? matrixIdLocalPart(userId) : userId;
}

export function matrixId(localPart: string, serverName: string = DEFAULT_MATRIX_HOST): string {
  return `@${localPart}:${serverName}`;
}

/** Key in local storage of the Matrix device id that an account keeps on this device. */
export const deviceIdKey = (address: string) => `matrix_device_id:${address}`;

/** Name in the vault of the token by which an account is signed in at the home server. */
export const accessTokenName = (address: string) => `accessToken:${address}`;

/**
 * Text as base64. Differs from plain UTF-8 in two ways that stored messages depend on: CR LF becomes LF, and the halves
 * of a surrogate pair are encoded one by one.
 */
export const base64Text = {
  encode(text: string): string {
    const bytes: number[] = [];
    const source = text.replaceAll("\r\n", "\n");
    for (let i = 0; i < source.length; i++) {
      const unit = source.charCodeAt(i);
      if (unit < 0x80) bytes.push(unit);
      else if (unit < 0x800) bytes.push(0xc0 | (unit >> 6), 0x80 | (unit & 63));
      else bytes.push(0xe0 | (unit >> 12), 0x80 | ((unit >> 6) & 63), 0x80 | (unit & 63));
    }
    return base64.encode(Uint8Array.from(bytes));
  },

  /** Ignores characters outside the base64 alphabet. Throws when the others are not valid base64. */
  decode(encoded: string): string {
    const digits = encoded.replace(/[^A-Za-z0-9+/]/g, "");
    const bytes = base64.decode(digits.padEnd(Math.ceil(digits.length / 4) * 4, "="));
    let text = "";
    for (let i = 0; i < bytes.length;) {
      const byte = bytes[i++];
      if (byte < 0x80) text += String.fromCharCode(byte);
      else if (byte >= 0xc0 && byte < 0xe0) text += String.fromCharCode(((byte & 31) << 6) | (bytes[i++] & 63));
      else text += String.fromCharCode(((byte & 15) << 12) | ((bytes[i++] & 63) << 6) | (bytes[i++] & 63));
    }
    return text;
  },
};

/** Unix time in seconds at the start of the current hour. */
export const hourStampSeconds = () => Math.floor(Date.now() / 3_600_000) * 3600;
