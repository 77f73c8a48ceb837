import { withTimeout } from "#shared/lib/timeout";
import { isNative } from "#shared/native/platform";

/** A small file can hold a picture that takes gigabytes once it is drawn. Phones make photos of 64 million points and some. */
const MAX_PIXELS = (isNative ? 65 : 100) * 1_000_000;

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

export const isShowablePicture = async (url: string) => isShowableSize(await measurePicture(url));
