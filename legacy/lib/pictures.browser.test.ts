import { expect, test, vi } from "vitest";
import { resizeGif } from "./gifs";
import {
  convertimages,
  drawRoundedImage,
  grayscaleImage,
  imagetojpegifneed,
  resize,
  resizeFit,
  resizeNew,
  srcToData,
} from "./pictures";

/** A picture that is red in the middle and blue at the sides. */
function picture(width: number, height: number): string {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#00f";
  context.fillRect(0, 0, width, height);
  context.fillStyle = "#f00";
  context.fillRect((width - height) / 2, 0, height, height);
  return canvas.toDataURL("image/png");
}

async function read(address: string) {
  const image = new Image();
  image.src = address;
  await image.decode();
  const { naturalWidth: width, naturalHeight: height } = image;
  const context = Object.assign(document.createElement("canvas"), { width, height }).getContext("2d")!;
  context.drawImage(image, 0, 0);
  return { size: [width, height], at: (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data] };
}

test("a round picture shows the middle of the original", async () => {
  const { size, at } = await read(await drawRoundedImage(picture(400, 300), 100, 200, 200));
  expect(size).toEqual([200, 200]);
  expect([at(1, 1), at(3, 100), at(100, 100)]).toEqual([
    [0, 0, 0, 0],
    [255, 0, 0, 255],
    [255, 0, 0, 255],
  ]);
  expect(await drawRoundedImage("data:image/png;base64,AAAA", 100)).toBe("");
  expect(await drawRoundedImage("", 100)).toBe("");
});

test.each([
  [4000, 3000, undefined, [1440, 1080]],
  [800, 600, 0.9, [800, 600]],
])("%i x %i pixels are scaled to fit into the box", async (width, height, quality, size) => {
  const source = picture(width, height);
  const result = await new Promise<string | null>((done) => resize(source, 1920, 1080, done, "jpeg", quality));
  expect(result).toMatch(/^data:image\/jpeg/);
  expect((await read(result!)).size).toEqual(size);
});

test("a picture that fits stays unchanged, and the result is null for other files", async () => {
  const scaled = (source: string) => new Promise((done) => resize(source, 100, 100, done));
  const source = picture(40, 30);
  expect(await scaled(source)).toBe(source);
  expect(await scaled("data:text/plain,no")).toBeNull();
});

test.each([
  [50, 40, [125, 100]],
  [200, 100, [200, 100]],
  [400, 300, [133, 100]],
])("%i x %i pixels are scaled to cover the box", async (width, height, size) => {
  const source = picture(width, height);
  const result = await new Promise<string | null>((done) => resizeFit(source, 100, 100, done, "png", 1));
  expect((await read(result!)).size).toEqual(size);
});

/** A transparent picture with one coloured corner. */
function transparent(): string {
  const canvas = Object.assign(document.createElement("canvas"), { width: 20, height: 20 });
  const context = canvas.getContext("2d")!;
  context.fillStyle = "rgb(60, 30, 30)";
  context.fillRect(0, 0, 8, 8);
  return canvas.toDataURL();
}

test("transparent pixels become white in a JPEG only", async () => {
  const source = transparent();
  const white = [255, 255, 255, 255];
  const named = await imagetojpegifneed({ base64: source, name: "photo.gif" });
  expect(named.name).toBe("photo.jpg");
  expect(await imagetojpegifneed({ base64: source, name: "photo.png" })).toEqual({ base64: source, name: "photo.png" });
  const [converted] = await convertimages([source]);
  for (const result of [named.base64, converted, await resizeNew(source, 100, 100)]) {
    expect(result).toMatch(/^data:image\/jpeg/);
    expect((await read(result)).at(18, 18)).toEqual(white);
  }
  const { at } = await read((await new Promise<string | null>((done) => grayscaleImage(source, done)))!);
  expect([at(2, 2), at(18, 18)]).toEqual([
    [80, 80, 80, 255],
    [0, 0, 0, 0],
  ]);
});

test("the callback is also called if a picture can't be loaded", async () => {
  const waited = vi.fn();
  srcToData("data:image/png;base64,AAAA", waited);
  expect(waited).toHaveBeenCalledOnce(); // without waiting for the timeout
  vi.stubGlobal("fetch", async () => new Response("Not found", { status: 404 }));
  expect(await new Promise((done) => srcToData("https://a.example/gone.png", done))).toBeNull();
  vi.unstubAllGlobals();
  expect(await new Promise((done) => grayscaleImage("data:image/png;base64,AAAA", done))).toBeNull();
  await expect(imagetojpegifneed({ base64: "data:image/png;base64,AAAA" })).rejects.toThrow();
});

test("a resized GIF keeps its speed, and its pixels become opaque or transparent", async () => {
  const added: [HTMLCanvasElement, { delay: number }][] = [];
  class GIF {
    finish?: (gif: Blob) => void;
    on = (_event: string, done: (gif: Blob) => void) => void (this.finish = done);
    addFrame = (...frame: (typeof added)[0]) => void added.push(frame);
    render = () => this.finish!(new Blob(["gif"], { type: "image/gif" }));
  }
  const frame = Object.assign(document.createElement("canvas"), { width: 40, height: 20 });
  const context = frame.getContext("2d")!;
  context.fillStyle = "rgba(255, 0, 0, 0.4)";
  context.fillRect(0, 0, 20, 20);
  context.fillStyle = "rgba(255, 0, 0, 0.6)";
  context.fillRect(20, 0, 20, 20);
  const { resize: resizeAll } = resizeGif();
  await expect(resizeAll("data:", { width: 10, height: 10 })).rejects.toThrow("getFrames");
  vi.stubGlobal("getFrames", async () => [{ getImage: () => frame, frameInfo: { delay: 7 } }]);
  vi.stubGlobal("GIF", GIF);
  expect(await resizeAll("data:", { width: 10, height: 10 })).toBe(`data:image/gif;base64,${btoa("gif")}`);
  const [[canvas, { delay }]] = added;
  const alpha = (x: number) => canvas.getContext("2d")!.getImageData(x, 5, 1, 1).data[3];
  expect([canvas.width, delay, alpha(2), alpha(8)]).toEqual([10, 70, 0, 255]);
  vi.unstubAllGlobals();
});
