import { expect, test } from "vitest";
import {
  Base64Helper,
  checkMagicBytes,
  findResponseError,
  fkit,
  isVideoFormatMatroska,
  toUrlEncoded,
} from "./encodings";

const { encode, decode } = Base64Helper;

test.each([
  ["a text is encoded in Base64", encode("abc"), "YWJj"],
  ["a line end is encoded as one character", encode("\r\n"), "Cg=="],
  ["a letter with an accent is encoded in UTF-8", encode("é"), "w6k="],
  ["other characters within Base64 are ignored", decode("YW Jj!"), "abc"],
  ["joined Base64 texts are decoded", decode("YQ==YQ=="), "aa"],
  ["Base64 without padding gives a null character at the end", decode("YWI"), "ab\0"],
  ["any text can be encoded and decoded", decode(encode("Привет, 世界 😀")), "Привет, 世界 😀"],
  ["missing bytes of a character count as 0", decode(btoa("\xe4")), "䀀"],
  ["a data URL's type gives the file extension", fkit.extensionBase64("data:image/jpeg;base64,AA"), "jpg"],
  ["an unknown type gives no extension", fkit.extensionBase64("data:constructor;base64,AA"), ""],
  ["a file extension is in lower case", fkit.getExtension({ name: "Photo.Final.JPG" }), "jpg"],
  ["a file's name may contain dots", fkit.getName({ name: "Photo.Final.JPG" }), "Photo.Final"],
  ["a name without an extension is empty", fkit.getName({ name: "README" }), ""],
  ["an allowed extension may be in capitals", fkit.checkExtension({ name: "a.PNG" }, ["png"]), true],
  ["other extensions are not allowed", fkit.checkExtension({ name: "a.jpg" }, ["png"]), false],
  ["form fields are escaped", toUrlEncoded({ a: "x y", b: "1&2", c: null }), "a=x%20y&b=1%262&c=null"],
  [
    "the first of several error messages is found",
    findResponseError({ response: { data: { errors: { name: { msg: "taken" } } } } }),
    "taken",
  ],
  ["a single error message is found", findResponseError({ response: { data: { error: "denied" } } }), "denied"],
  ["an error without a response has no message", findResponseError(new Error("offline")), undefined],
])("%s", (_name, found, expected) => expect(found).toBe(expected));

test("a file type is recognized by reading only its first bytes", async () => {
  const webm = new Blob([new Uint8Array([0x1a, 0x45, 0xdf, 0xa3, 1, 2])]);
  webm.arrayBuffer = () => Promise.reject(new Error("all of it"));
  expect(await isVideoFormatMatroska(webm)).toBe(true);
  expect(await isVideoFormatMatroska(webm.slice(0, 3))).toBe(false);
  expect(await checkMagicBytes(webm, [0x45])).toBe(false);
});

test("a data URL is converted to a file", async () => {
  const file = await Base64Helper.toFile("data:text/plain;base64,YWJj");
  expect([file.name, file.type, await file.text()]).toEqual(["Filename", "text/plain", "abc"]);
  await expect(Base64Helper.toFile("data:text/plain,YWJj")).rejects.toThrow();
});
