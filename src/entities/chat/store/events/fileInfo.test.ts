import { expect, it } from "vitest";
import { parseFileInfo } from "./fileInfo";

const url = "https://server/file";
const described = { name: "a.pdf", type: "encrypted/application/pdf", size: 5, url };

it.each<[string, Record<string, unknown>, object | undefined]>([
  ["m.image", { body: "photo", url, info: { mimetype: "image/png", w: 3 } }, { name: "photo.png", url, w: 3 }],
  ["m.image", { body: "photo", url }, undefined],
  ["m.audio", { info: { duration: 4500, waveform: [0, 512, 1] }, url }, { duration: 5, waveform: [0, 0.5, 1 / 1024] }],
  ["m.audio", { info: { duration: 0 }, url }, { isVoice: true, name: "Audio.mp3" }],
  ["m.video", { url, info: { videoNote: true } }, { videoNote: true, type: "video/mp4" }],
  ["m.file", { body: JSON.stringify({ ...described, w: 4, h: 3, duration: 6000 }) }, { w: 4, h: 3, duration: 6 }],
  ["m.file", { body: JSON.stringify(described) }, { name: "a.pdf", type: "application/pdf", size: 5, url }],
  [
    "m.file",
    { pbody: { ...described, secrets: { block: 1, keys: "k", version: 2 } } },
    { secrets: { block: 1, keys: "k", v: 2 } },
  ],
  ["m.file", { body: "a.txt", file: { url } }, { name: "a.txt", type: "application/octet-stream", url }],
  ["m.file", { body: "../photo\u202egpj.exe", file: { url } }, { name: ".._photogpj.exe" }],
  ["m.file", { body: `a.pdf${"\u00a0\u200b".repeat(60)}.exe`, file: { url } }, { name: "a.pdf .exe" }],
  ["m.file", { body: "a.txt" }, undefined],
])("reads %s %j", (msgtype, content, info) => {
  const read = parseFileInfo(content, msgtype);
  if (info) expect(read).toMatchObject(info);
  else expect(read).toBeUndefined();
});

it("drops nested data in place of keys or of a waveform, which could not be stored", () => {
  const deep = JSON.parse("[".repeat(20_000) + "]".repeat(20_000)) as unknown;
  const file = parseFileInfo({ pbody: { ...described, secrets: { block: 1, keys: deep } } }, "m.file");
  const note = parseFileInfo({ url, info: { waveform: [deep, 1] } }, "m.audio");
  expect([file?.secrets, note?.waveform]).toEqual([undefined, [1]]);
});
