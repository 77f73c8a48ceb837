/** Resizes and converts pictures: to other formats, to greyscale, or with rounded corners. */
import { isCanvasProtected } from "#shared/lib/media/canvasProtection";
import { withTimeout } from "#shared/lib/async/timeout";
import { getBase64 } from "./encodings";
import { makeid } from "./index";

const LOAD_TIMEOUT_MS = 10_000;

/** The canvas can be read later only if pictures from other hosts are loaded without credentials. */
async function load(source: string, isAnonymous: boolean): Promise<HTMLImageElement> {
  const picture = new Image();
  if (isAnonymous) picture.crossOrigin = "anonymous";
  picture.src = source;
  await picture.decode();
  return picture;
}

function createCanvas(width: number, height: number): [HTMLCanvasElement, CanvasRenderingContext2D] {
  if (isCanvasProtected()) throw new Error("the browser blocks reading from a canvas");
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  return [canvas, canvas.getContext("2d")!];
}

/** JPEG has no transparency, so it gets a white background instead of a black one. */
function encode(picture: HTMLImageElement, width: number, height: number, format: string, quality: number): string {
  const [canvas, context] = createCanvas(width, height);
  if (format === "jpeg") {
    context.fillStyle = "#fff";
    context.fillRect(0, 0, width, height);
  }
  context.drawImage(picture, 0, 0, width, height);
  return canvas.toDataURL(`image/${format}`, quality);
}

type Done = (result: string | null) => void;

/** Calls back with null on errors. */
function callBack(promise: Promise<string>, done?: Done): void {
  void promise
    .catch((error: unknown) => {
      console.warn("[pictures]", error);
      return null;
    })
    .then(done);
}

const DEFAULT_QUALITY = 0.85;
/** Compensates rounding errors before `Math.floor`. */
const ROUNDING_TOLERANCE = 1e-6;

interface Scaling {
  quality?: number;
  /** Fills the whole box. One side may become larger than the box. */
  covers?: boolean;
  /** Encodes the picture again even if it already fits. */
  forceEncode?: boolean;
}

async function scale(
  source: string,
  boxWidth: number,
  boxHeight: number,
  format = "jpeg",
  { quality, covers, forceEncode = Boolean(quality) }: Scaling = {},
): Promise<string> {
  const picture = await load(source, true);
  const sides = [picture.naturalWidth, picture.naturalHeight];
  const scales = [boxWidth / sides[0], boxHeight / sides[1]];
  if (!forceEncode && Math.min(...scales) >= 1) return source;
  const factor = covers ? Math.max(...scales) : Math.min(1, ...scales);
  const [width, height] = sides.map((side) => Math.max(1, Math.floor(side * factor + ROUNDING_TOLERANCE)));
  return encode(picture, width, height, format, quality || DEFAULT_QUALITY);
}

/**
 * Calls back with a data URL of the picture, scaled to fit into the box. If it already fits and no quality is given, the source
 * is returned. The result is null if the source is no picture.
 */
export const resize = (
  source: string,
  boxWidth: number,
  boxHeight: number,
  done: Done,
  format?: string,
  quality?: number,
): void => callBack(scale(source, boxWidth, boxHeight, format, { quality }), done);

/** Scales a picture to fit into the box. Rejects if the source is no picture. */
export const resizePromise = (source: string, boxWidth: number, boxHeight: number, format?: string): Promise<string> =>
  scale(source, boxWidth, boxHeight, format);

/** Like `resizePromise`, but also encodes a picture that already fits. */
export const resizeNew = (source: string, boxWidth: number, boxHeight: number, format?: string): Promise<string> =>
  scale(source, boxWidth, boxHeight, format, { forceEncode: true });

/** Scales the picture so that it covers the box. */
export const resizeFit = (
  source: string,
  boxWidth: number,
  boxHeight: number,
  done: Done,
  format?: string,
  quality?: number,
): void => callBack(scale(source, boxWidth, boxHeight, format, { quality, covers: true }), done);

export const nameFromScr = (address: string): string => address.slice(address.lastIndexOf("/") + 1);

async function fetchPicture(url: string): Promise<string> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`Status ${response.status}: ${url}`);
  return getBase64(await response.blob());
}

/** Calls back with a data URL, or with null on errors. */
export function srcToData(address: string, done: Done): void {
  if (address.startsWith("data:")) done(address);
  else callBack(fetchPicture(address), done);
}

interface NamedPicture {
  base64: string;
  name?: string;
}

/** Converts pictures to JPEG unless their name says that they are PNG or JPEG. */
export async function imagetojpegifneed(picture: NamedPicture): Promise<NamedPicture> {
  const [name, extension] = picture.name?.split(".") ?? [];
  if (["png", "jpg", "jpeg"].includes(extension)) return picture;
  const image = await load(picture.base64, false);
  const base64 = encode(image, image.naturalWidth, image.naturalHeight, "jpeg", 1);
  return { base64, name: `${name || makeid()}.jpg` };
}

/** Converts pictures to JPEG data URLs. Only the first frame of an animation is kept. */
export const convertimages = (addresses: string[]): Promise<string[]> =>
  Promise.all(
    addresses.map(async (address) => {
      const base64 = address.startsWith("data:") ? address : await fetchPicture(address);
      return (await imagetojpegifneed({ base64 })).base64;
    }),
  );

async function toGreyscale(source: string): Promise<string> {
  const picture = await load(source, false);
  const [canvas, context] = createCanvas(picture.naturalWidth, picture.naturalHeight);
  context.drawImage(picture, 0, 0);
  const pixels = context.getImageData(0, 0, canvas.width, canvas.height);
  const { data } = pixels;
  // red counts threefold on purpose, so this is not the mean
  for (let i = 0; i < data.length; i += 4) data.fill((3 * data[i] + data[i + 1] + data[i + 2]) / 3, i, i + 3);
  context.putImageData(pixels, 0, 0);
  return canvas.toDataURL();
}
export const grayscaleImage = (source: string, done?: Done): void => callBack(toGreyscale(source), done);

/**
 * Returns the middle of a picture as a PNG data URL, or an empty text on errors. `radii` are the radii of the corners, clockwise
 * from the top left one.
 */
export async function drawRoundedImage(
  address: string | null | undefined,
  radii: number | (number | null)[],
  width?: number,
  height?: number,
): Promise<string> {
  if (!address) return "";
  try {
    const isOtherHost = address.startsWith("http") && !address.includes(location.hostname);
    const picture = await withTimeout(load(address, isOtherHost), LOAD_TIMEOUT_MS, "picture");
    const { naturalWidth, naturalHeight } = picture;
    const [canvas, context] = createCanvas(width || naturalWidth, height || naturalHeight);
    const [topLeft = 0, topRight = topLeft, bottomRight = topLeft, bottomLeft = topRight] = [radii].flat();
    const corners = [topLeft, topRight, bottomRight, bottomLeft].map((radius) => radius ?? 0);
    context.beginPath();
    context.roundRect(0, 0, canvas.width, canvas.height, corners);
    context.clip();
    const side = Math.min(naturalWidth, naturalHeight);
    const [left, top] = [(naturalWidth - side) / 2, (naturalHeight - side) / 2];
    context.drawImage(picture, left, top, side, side, 0, 0, canvas.width, canvas.height);
    return canvas.toDataURL("image/png");
  } catch (error) {
    console.warn("Ошибка загрузки изображения:", address, error);
    return "";
  }
}
