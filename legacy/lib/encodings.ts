/** Converts files, texts and forms between the encodings that older pages use. */
import { convertStringToArrayBuffer } from "./base64";
import { deep } from "./objectPaths";

const page = globalThis as { wFile?: typeof File };

function readFile(operation: "readAsDataURL" | "readAsBinaryString", file: Blob): Promise<string> {
  return new Promise((done, fail) => {
    const reader = new FileReader();
    reader.onload = () => done(String(reader.result));
    reader.onerror = () => fail(reader.error);
    reader[operation](file);
  });
}

/** Returns a data URL. */
export const getBase64 = (file: Blob): Promise<string> => readFile("readAsDataURL", file);

export function dataURLtoFile(dataUrl: string, name: string): File {
  const [header, base64] = dataUrl.split(",");
  const type = /:(.*?);/.exec(header)![1];
  return new (page.wFile ?? File)([convertStringToArrayBuffer(base64)], name, { type });
}

const ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";
const PADDING = ALPHABET.indexOf("=");

/** Encodes each UTF-16 unit separately, unlike standard UTF-8 for emoji. Line ends become "\n". */
const toUtf8 = (text: string): string =>
  text.replaceAll("\r\n", "\n").replace(/[^\0-\x7f]/g, (unit) => {
    const code = unit.charCodeAt(0);
    const bytes = code < 2048 ? [192 + (code >> 6)] : [224 + (code >> 12), 128 + ((code >> 6) & 63)];
    return String.fromCharCode(...bytes, 128 + (code & 63));
  });

/** Missing bytes at the end count as 0. */
const fromUtf8 = (bytes: string): string =>
  bytes.replace(/[\xc0-\xdf][^]?|[\x80-\xbf\xe0-\xff][^]?[^]?/g, (group) => {
    const [first, second, third] = [0, 1, 2].map((i) => group.charCodeAt(i) || 0);
    const isPair = first > 191 && first < 224;
    return String.fromCharCode(
      isPair ? ((first & 31) << 6) | (second & 63) : ((first & 15) << 12) | ((second & 63) << 6) | (third & 63),
    );
  });

function fromBase64(base64: string): string {
  const groups = base64.replace(/[^A-Za-z0-9+/=]/g, "").match(/.{1,4}/g) ?? [];
  return fromUtf8(
    groups
      .map((group) => {
        const [a, b, c, d] = group
          .padEnd(4, "A")
          .split("")
          .map((character) => ALPHABET.indexOf(character));
        const bytes = [(a << 2) | (b >> 4), ((b & 15) << 4) | (c >> 2), ((c & 3) << 6) | d];
        let byteCount = 3;
        if (d === PADDING) byteCount = 2;
        if (c === PADDING) byteCount = 1;
        return String.fromCharCode(...bytes.slice(0, byteCount).map((byte) => byte & 255));
      })
      .join(""),
  );
}

export const Base64Helper = {
  encode: (text: string): string => btoa(toUtf8(text)),
  decode: fromBase64,
  _utf8_encode: toUtf8,
  _utf8_decode: fromUtf8,
  fromFile: getBase64,
  /** Returns one character per byte. */
  fromFileToBase64: (file: Blob): Promise<string> => readFile("readAsBinaryString", file),
  toFileFetch: async (dataUrl: string): Promise<File> =>
    new (page.wFile ?? File)([await (await fetch(dataUrl)).blob()], "File name", { type: "image/png" }),
  toFile: async (dataUrl: string): Promise<File> => dataURLtoFile(dataUrl, "Filename"),
};

const extensions: Record<string, string> = {
  "image/png": "png",
  "image/jpeg": "jpg",
  "image/jpg": "jpg",
  "image/gif": "gif",
  "image/webp": "webp",
  "image/jfif": "jfif",
};

export const fkit = {
  extensions,
  extensionBase64(dataUrl?: string): string {
    const type = (dataUrl ?? "").split(";")[0].replace("data:", "");
    return Object.hasOwn(extensions, type) ? extensions[type] : "";
  },
  getExtension: ({ name }: { name: string }): string => name.split(".").at(-1)!.toLowerCase(),
  getName: ({ name }: { name: string }): string => name.split(".").slice(0, -1).join("."),
  checkExtension: (file: { name: string }, allowed: string[] = []): boolean =>
    !allowed.length || allowed.includes(fkit.getExtension(file)),
};

export const toUrlEncoded = (fields: object): string =>
  Object.entries(fields)
    .map((pair) => pair.map((text) => encodeURIComponent(String(text))).join("="))
    .join("&");
export const serialize = toUrlEncoded;

/** Finds the error message in a server's response. */
export function findResponseError(failure: unknown): string | undefined {
  const error = deep(failure, "response.data.errors") || deep(failure, "response.data.error") || {};
  return typeof error === "object" ? (Object.values(error)[0] as { msg?: string } | undefined)?.msg : error;
}

export const bufferToHex = (buffer: ArrayBuffer | ArrayLike<number>): string =>
  Array.from(new Uint8Array(buffer), (byte) => byte.toString(16).padStart(2, "0")).join("");

/** Whether the file starts with these bytes. */
export async function checkMagicBytes(file: Blob, magic: number[]): Promise<boolean> {
  return bufferToHex(await file.slice(0, magic.length).arrayBuffer()) === bufferToHex(magic);
}

/** Whether the file is in the Matroska format, as WebM files are. */
export const isVideoFormatMatroska = (file: Blob): Promise<boolean> => checkMagicBytes(file, [0x1a, 0x45, 0xdf, 0xa3]);
