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
  [encode("abc"), "YWJj"],
  [encode("\r\n"), "Cg=="],
  [encode("é"), "w6k="],
  [decode("YW Jj!"), "abc"],
  [decode("YQ==YQ=="), "aa"],
  [decode("YWI"), "ab\0"],
  [decode(encode("Привет, 世界 😀")), "Привет, 世界 😀"],
  [decode(btoa("\xe4")), "䀀"],
  [fkit.extensionBase64("data:image/jpeg;base64,AA"), "jpg"],
  [fkit.extensionBase64("data:constructor;base64,AA"), ""],
  [fkit.getExtension({ name: "Photo.Final.JPG" }), "jpg"],
  [fkit.getName({ name: "Photo.Final.JPG" }), "Photo.Final"],
  [fkit.getName({ name: "README" }), ""],
  [fkit.checkExtension({ name: "a.PNG" }, ["png"]), true],
  [fkit.checkExtension({ name: "a.jpg" }, ["png"]), false],
  [toUrlEncoded({ a: "x y", b: "1&2", c: null }), "a=x%20y&b=1%262&c=null"],
  [findResponseError({ response: { data: { errors: { name: { msg: "taken" } } } } }), "taken"],
  [findResponseError({ response: { data: { error: "denied" } } }), "denied"],
  [findResponseError(new Error("offline")), undefined],
])("case %#: %j", (found, expected) => expect(found).toBe(expected));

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
