import { expect, test } from "vitest";
import { drawRoundedImage, resize } from "./pictures.ts";

/** Red in its middle, blue at its sides. */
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

test("a circle shows the middle of a picture", async () => {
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
])("%i x %i pixels are scaled into the box", async (width, height, quality, size) => {
  const source = picture(width, height);
  const result = await new Promise<string | null>((done) => resize(source, 1920, 1080, done, "jpeg", quality));
  expect(result).toMatch(/^data:image\/jpeg/);
  expect((await read(result!)).size).toEqual(size);
});

test("what needs no change stays as it is, and what is no picture gives nothing", async () => {
  const scaled = (source: string) => new Promise((done) => resize(source, 100, 100, done));
  const source = picture(40, 30);
  expect(await scaled(source)).toBe(source);
  expect(await scaled("data:text/plain,no")).toBeNull();
});
