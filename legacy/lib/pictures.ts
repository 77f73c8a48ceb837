/** Pictures drawn anew: scaled, or with round corners. */
import { withTimeout } from "../../src/shared/lib/timeout.ts";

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
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  return [canvas, canvas.getContext("2d")!];
}

/**
 * Scaled to fit into the box, as a data URL; the source itself where it fits and no quality is asked for. Nothing for what is
 * no picture.
 */
export function resize(
  source: string,
  boxWidth: number,
  boxHeight: number,
  done: (result: string | null) => void,
  format = "jpeg",
  quality?: number,
): void {
  void scaled(source, boxWidth, boxHeight, format, quality)
    .catch((error: unknown) => {
      console.warn("[pictures] not scaled:", error);
      return null;
    })
    .then(done);
}

/** As above, but fails for what is no picture. */
export const resizePromise = (source: string, boxWidth: number, boxHeight: number, format = "jpeg"): Promise<string> =>
  scaled(source, boxWidth, boxHeight, format);

async function scaled(source: string, boxWidth: number, boxHeight: number, format: string, quality?: number) {
  const picture = await load(source, true);
  const { naturalWidth, naturalHeight } = picture;
  const scale = Math.min(1, boxWidth / naturalWidth, boxHeight / naturalHeight);
  if (scale === 1 && !quality) return source;
  const [width, height] = [naturalWidth, naturalHeight].map((side) => Math.max(1, Math.floor(side * scale)));
  const [canvas, context] = surface(width, height);
  if (format === "jpeg") {
    context.fillStyle = "#fff"; // it has no transparency, and would make it black
    context.fillRect(0, 0, width, height);
  }
  context.drawImage(picture, 0, 0, width, height);
  return canvas.toDataURL(`image/${format}`, quality || 0.85);
}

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
