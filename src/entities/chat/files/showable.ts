import { withTimeout } from "#shared/lib/async/timeout";
import { isNative } from "#shared/native/platform";

/** A small file can hold a picture that takes gigabytes once it is drawn. */
const MAX_PIXELS = (isNative ? 50 : 100) * 1_000_000;

/** Its size, which is 0 for what is no picture. Looks at it outside the document, where nothing is drawn. */
export async function measurePicture(url: string): Promise<{ w: number; h: number }> {
  const image = new Image();
  const end = new Promise((resolve) => (image.onload = image.onerror = resolve));
  image.src = url;
  await end;
  return { w: image.naturalWidth, h: image.naturalHeight };
}

const MEASURE_MS = 5000;

/** As above, and its length in seconds. */
export async function measureVideo(url: string): Promise<{ w: number; h: number; duration: number }> {
  const video = document.createElement("video");
  const end = new Promise((resolve) => (video.onloadedmetadata = video.onerror = resolve));
  Object.assign(video, { muted: true, preload: "metadata", src: url });
  await withTimeout(end, MEASURE_MS, "Measuring a video").catch(() => {}); // some phones never answer
  const { videoWidth: w, videoHeight: h, duration } = video;
  video.removeAttribute("src");
  video.load();
  return { w, h, duration };
}

export const isShowableSize = ({ w = 0, h = 0 }: { w?: number; h?: number }) => w * h > 0 && w * h <= MAX_PIXELS;

/** About the length of a reduced photo's sides. */
const REDUCED = 4096;

/** For an element that shows the picture: that of a reduced copy where it is too large, and nothing where that can't be had. */
export async function showableUrl(url: string): Promise<string | undefined> {
  const size = await measurePicture(url);
  return isShowableSize(size) ? url : await reducePhoto(url, size).catch(() => undefined);
}

/** Photos alone can be read in a smaller size, by most browsers: all else fills the memory first. */
async function reducePhoto(url: string, { w, h }: { w: number; h: number }): Promise<string> {
  const data = (await fetch(url)).body!;
  const decoder = new ImageDecoder({ data, type: "image/jpeg", desiredWidth: REDUCED, desiredHeight: REDUCED });
  const { image } = await decoder.decode();
  const scale = Math.max(image.displayWidth, image.displayHeight) / Math.max(w, h);
  const canvas = new OffscreenCanvas(w * scale, h * scale); // Firefox makes the picture a square
  canvas.getContext("2d")!.drawImage(image, 0, 0, canvas.width, canvas.height);
  image.close();
  decoder.close();
  return URL.createObjectURL(await canvas.convertToBlob({ type: "image/jpeg" }));
}
