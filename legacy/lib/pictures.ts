/** Pictures drawn anew: scaled, in another format or in grey, or with round corners. */
import { isCanvasHidden } from "#shared/lib/media/hiddenCanvas";
import { withTimeout } from "#shared/lib/async/timeout";
import { getBase64 } from "./encodings";
import { makeid } from "./index";

const LOAD_PATIENCE_MS = 10_000;

/** Without credentials a picture of another host may be read once it is drawn. */
async function load(source: string, isAnonymous: boolean): Promise<HTMLImageElement> {
  const picture = new Image();
  if (isAnonymous) picture.crossOrigin = "anonymous";
  picture.src = source;
  await picture.decode();
  return picture;
}

function surface(width: number, height: number): [HTMLCanvasElement, CanvasRenderingContext2D] {
  if (isCanvasHidden()) throw new Error("the browser hides what is drawn");
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  return [canvas, canvas.getContext("2d")!];
}

/** In the format and quality that are asked for. JPEG has no transparency, and would make it black. */
function encode(picture: HTMLImageElement, width: number, height: number, format: string, quality: number): string {
  const [canvas, context] = surface(width, height);
  if (format === "jpeg") {
    context.fillStyle = "#fff";
    context.fillRect(0, 0, width, height);
  }
  context.drawImage(picture, 0, 0, width, height);
  return canvas.toDataURL(`image/${format}`, quality);
}

type Done = (result: string | null) => void;

/** Callers wait for their callback, whatever happens. */
function tell(work: Promise<string>, done?: Done): void {
  void work
    .catch((error: unknown) => {
      console.warn("[pictures]", error);
      return null;
    })
    .then(done);
}

const QUALITY = 0.85;
/** What a division has lost. */
const LOST = 1e-6;

interface Scaling {
  quality?: number;
  /** Fills the box, and reaches over it on one side. */
  covers?: boolean;
  /** Also what fits already. */
  isAnew?: boolean;
}

async function scaled(
  source: string,
  boxWidth: number,
  boxHeight: number,
  format = "jpeg",
  { quality, covers, isAnew = Boolean(quality) }: Scaling = {},
): Promise<string> {
  const picture = await load(source, true);
  const sides = [picture.naturalWidth, picture.naturalHeight];
  const scales = [boxWidth / sides[0], boxHeight / sides[1]];
  if (!isAnew && Math.min(...scales) >= 1) return source;
  const scale = covers ? Math.max(...scales) : Math.min(1, ...scales);
  const [width, height] = sides.map((side) => Math.max(1, Math.floor(side * scale + LOST)));
  return encode(picture, width, height, format, quality || QUALITY);
}

/**
 * Scaled to fit into the box, as a data URL; the source itself where it fits and no quality is asked for. Nothing for what is
 * no picture.
 */
export const resize = (
  source: string,
  boxWidth: number,
  boxHeight: number,
  done: Done,
  format?: string,
  quality?: number,
): void => tell(scaled(source, boxWidth, boxHeight, format, { quality }), done);

/** As above, but fails for what is no picture. */
export const resizePromise = (source: string, boxWidth: number, boxHeight: number, format?: string): Promise<string> =>
  scaled(source, boxWidth, boxHeight, format);

export const resizeNew = (source: string, boxWidth: number, boxHeight: number, format?: string): Promise<string> =>
  scaled(source, boxWidth, boxHeight, format, { isAnew: true });

/** Covers the box. */
export const resizeFit = (
  source: string,
  boxWidth: number,
  boxHeight: number,
  done: Done,
  format?: string,
  quality?: number,
): void => tell(scaled(source, boxWidth, boxHeight, format, { quality, covers: true }), done);

export const nameFromScr = (address: string): string => address.slice(address.lastIndexOf("/") + 1);

async function fetchPicture(address: string): Promise<string> {
  const answer = await fetch(address);
  if (!answer.ok) throw new Error(`Status ${answer.status}: ${address}`);
  return getBase64(await answer.blob());
}

/** As a data URL; nothing when it can't be had. */
export function srcToData(address: string, done: Done): void {
  if (address.startsWith("data:")) done(address);
  else tell(fetchPicture(address), done);
}

interface NamedPicture {
  base64: string;
  name?: string;
}

/** Other formats than PNG and JPEG, by the name, become JPEG. */
export async function imagetojpegifneed(picture: NamedPicture): Promise<NamedPicture> {
  const [name, extension] = picture.name?.split(".") ?? [];
  if (["png", "jpg", "jpeg"].includes(extension)) return picture;
  const image = await load(picture.base64, false);
  const base64 = encode(image, image.naturalWidth, image.naturalHeight, "jpeg", 1);
  return { base64, name: `${name || makeid()}.jpg` };
}

/** The first picture of each, as JPEG. */
export const convertimages = (addresses: string[]): Promise<string[]> =>
  Promise.all(
    addresses.map(async (address) => {
      const base64 = address.startsWith("data:") ? address : await fetchPicture(address);
      return (await imagetojpegifneed({ base64 })).base64;
    }),
  );

async function grey(source: string): Promise<string> {
  const picture = await load(source, false);
  const [canvas, context] = surface(picture.naturalWidth, picture.naturalHeight);
  context.drawImage(picture, 0, 0);
  const pixels = context.getImageData(0, 0, canvas.width, canvas.height);
  const { data } = pixels;
  for (let i = 0; i < data.length; i += 4) data.fill((3 * data[i] + data[i + 1] + data[i + 2]) / 3, i, i + 3);
  context.putImageData(pixels, 0, 0);
  return canvas.toDataURL();
}
export const grayscaleImage = (source: string, done?: Done): void => tell(grey(source), done);

/**
 * The middle of a picture as a PNG data URL; the empty text when that fails. The radii are those of the corners from the top
 * left one on, clockwise.
 */
export async function drawRoundedImage(
  address: string | null | undefined,
  radii: number | (number | null)[],
  width?: number,
  height?: number,
): Promise<string> {
  if (!address) return "";
  try {
    const isForeign = address.startsWith("http") && !address.includes(location.hostname);
    const picture = await withTimeout(load(address, isForeign), LOAD_PATIENCE_MS, "picture");
    const { naturalWidth, naturalHeight } = picture;
    const [canvas, context] = surface(width || naturalWidth, height || naturalHeight);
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
