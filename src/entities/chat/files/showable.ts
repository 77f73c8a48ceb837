import { withTimeout } from "#shared/lib/async/timeout";
import { isNative } from "#shared/native/platform";

/** A small file can contain a picture that takes gigabytes of memory when it is shown. */
const MAX_PIXELS = (isNative ? 50 : 100) * 1_000_000;

/** The size of a picture, or 0 if the file is none. The picture is not added to the document, so it is not decoded. */
export async function measurePicture(url: string): Promise<{ w: number; h: number }> {
  const image = new Image();
  const end = new Promise((resolve) => {
    image.onload = resolve;
    image.onerror = resolve;
  });
  image.src = url;
  await end;
  return { w: image.naturalWidth, h: image.naturalHeight };
}

const MEASURE_TIMEOUT_MS = 5000;

/** The size of a video, and its duration in seconds. */
export async function measureVideo(url: string): Promise<{ w: number; h: number; duration: number }> {
  const video = document.createElement("video");
  const end = new Promise((resolve) => {
    video.onloadedmetadata = resolve;
    video.onerror = resolve;
  });
  Object.assign(video, { muted: true, preload: "metadata", src: url });
  await withTimeout(end, MEASURE_TIMEOUT_MS, "Measuring a video").catch(() => {}); // some phones never report the size
  const { videoWidth: w, videoHeight: h, duration } = video;
  video.removeAttribute("src");
  video.load();
  return { w, h, duration };
}

export const isShowableSize = ({ w = 0, h = 0 }: { w?: number; h?: number }) => w * h > 0 && w * h <= MAX_PIXELS;

/** The approximate width and height of a reduced photo. */
const REDUCED_SIDE_PX = 4096;

/** Returns a URL for showing the picture. If it is too large, that of a reduced copy, or undefined if there can't be one. */
export async function showableUrl(url: string): Promise<string | undefined> {
  const size = await measurePicture(url);
  return isShowableSize(size) ? url : await reducePhoto(url, size).catch(() => undefined);
}

/** Works only for JPEG, and not in all browsers: other formats can't be decoded at a smaller size. */
async function reducePhoto(url: string, { w, h }: { w: number; h: number }): Promise<string> {
  const data = (await fetch(url)).body!;
  const decoder = new ImageDecoder({
    data,
    type: "image/jpeg",
    desiredWidth: REDUCED_SIDE_PX,
    desiredHeight: REDUCED_SIDE_PX,
  });
  const { image } = await decoder.decode();
  const scale = Math.max(image.displayWidth, image.displayHeight) / Math.max(w, h);
  const canvas = new OffscreenCanvas(w * scale, h * scale); // Firefox makes the picture a square
  canvas.getContext("2d")!.drawImage(image, 0, 0, canvas.width, canvas.height);
  image.close();
  decoder.close();
  return URL.createObjectURL(await canvas.convertToBlob({ type: "image/jpeg" }));
}
