import { beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { initUpload } from "./index";
import type { UploadFile, UploadOptions } from "./upload";

let zone: HTMLElement;
const calls = { onError: vi.fn(), onSuccess: vi.fn(), onFail: vi.fn(), beforeUpload: vi.fn() };
const input = () => zone.querySelector("input")!;

function start(options: UploadOptions = {}): void {
  initUpload({ el: zone, ...calls, ...options });
}
beforeEach(() => {
  vi.resetAllMocks();
  document.body.innerHTML = "<div><b>Choose</b></div>";
  zone = document.querySelector("div")!;
});

function drop(...files: File[]): void {
  const dataTransfer = new DataTransfer();
  for (const file of files) dataTransfer.items.add(file);
  zone.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
}
const ended = () => expect.poll(() => calls.onSuccess.mock.calls.length + calls.onFail.mock.calls.length).toBe(1);

async function picture(type: string, width: number, height: number): Promise<Blob> {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.getContext("2d")!.fillRect(0, 0, 1, 1);
  return new Promise((done) => canvas.toBlob((blob) => done(blob!), type));
}
/** A photo as phones save it: rotated by its metadata. */
async function photo(width: number, height: number): Promise<File> {
  const jpeg = await picture("image/jpeg", width, height);
  const orientation = [0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0];
  const tags = [0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 1, ...orientation, 0, 0, 0, 0];
  const note = [...new TextEncoder().encode("Exif\0\0"), ...tags];
  const segment = new Uint8Array([0xff, 0xe1, 0, note.length + 2, ...note]);
  return new File([jpeg.slice(0, 2), segment, jpeg.slice(2)], "Photo.JPG", { type: "image/jpeg" });
}
async function sizeOf(base64: string): Promise<number[]> {
  const image = Object.assign(new Image(), { src: base64 });
  await image.decode();
  return [image.naturalWidth, image.naturalHeight];
}

test("photos are rotated, scaled and freed of metadata, one after the other", async () => {
  const handed: UploadFile[] = [];
  let done: () => void;
  const action: UploadOptions["action"] = (file, back) => {
    handed.push(file);
    done = back;
  };
  start({ ext: ["jpg", "png", "txt"], action });
  const png = new File([await picture("image/png", 4096, 1024)], "large.png", { type: "image/png" });
  drop(await photo(40, 20), png, new File(["text"], "a.txt", { type: "text/plain" }));
  await expect.poll(() => handed.length).toBe(1);
  await new Promise((later) => setTimeout(later, 50));
  expect([handed.length, zone.className]).toEqual([1, "upload dropZone loading"]);
  for (const count of [2, 3]) {
    done!();
    await expect.poll(() => handed.length).toBe(count);
  }
  done!();
  await ended();
  expect(calls.onSuccess).toHaveBeenCalledOnce();
  expect(zone.className).toBe("upload dropZone");
  const [upright, smaller, text] = handed;
  expect(await sizeOf(upright.base64)).toEqual([20, 40]);
  expect(atob(upright.base64.split(",")[1])).not.toContain("Exif");
  expect([upright.ext, upright.filesCount]).toEqual(["JPG", 3]);
  expect(await sizeOf(smaller.base64)).toEqual([2048, 512]);
  expect(text.base64).toBe(`data:text/plain;base64,${btoa("text")}`);
});

test("a rejected file is reported, and the next one is processed", async () => {
  start({ maxFileSize: 1, ext: "png" });
  const large = new File([new Uint8Array(1024 * 1024 + 1)], "large.gif");
  const broken = new File(["no picture"], "broken.png", { type: "image/png" });
  drop(
    large,
    new File([], "a.txt"),
    broken,
    new File([await picture("image/png", 1, 1)], "good.PNG", { type: "image/png" }),
  );
  await ended();
  expect(calls.onFail).toHaveBeenCalledOnce();
  expect(calls.onError.mock.calls.map(([code, { name }]) => [code, name])).toEqual([
    ["filesize", "large.gif"],
    ["fileext", "a.txt"],
    ["fileread", "broken.png"],
  ]);
  expect(calls.onError.mock.calls[0][2]).toContain("greater than 1MB");
  expect(calls.beforeUpload.mock.calls.map(([{ file }]) => file.name)).toEqual(["good.PNG"]);
});

test("a server gets the original file, and its rejection is reported", async () => {
  const onUpload = vi.fn();
  const answers = [`{"root":{"Result":"Success","id":1}}`, `{"Result":"Success"}`, "<html>"];
  const post = vi.spyOn(globalThis, "fetch").mockImplementation(async () => new Response(answers.shift()));
  const user = { extendAjaxData: (data: any) => void (data.signed = true) };
  start({ server: "/upload", data: { id: () => 5, data: { a: 1 } }, user, onUpload, multiple: true });
  await userEvent.upload(
    input(),
    [1, 2, 3].map((name) => new File([`${name}`], `${name}.txt`)),
  );
  await ended();
  const form = post.mock.calls[0][1]!.body as FormData;
  post.mockRestore();
  expect(await (form.get("file") as File).text()).toBe("1");
  expect([form.get("id"), form.get("data")]).toEqual(["5", `{"a":1,"signed":true}`]);
  expect(onUpload).toHaveBeenCalledExactlyOnceWith({ Result: "Success", id: 1 }, calls.beforeUpload.mock.calls[0][1]);
  expect(calls.onError.mock.calls.map(([code]) => code)).toEqual(["serverError", "serverError"]);
  expect(input().value).toBe("");
});
