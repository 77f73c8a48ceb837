import { isNative } from "#shared/native/platform";

/** A small file can hold a picture that takes gigabytes once it is drawn. */
const MAX_PIXELS = (isNative ? 50 : 100) * 1_000_000;

/** Looks at the size outside the document, where nothing is drawn. */
export async function isShowablePicture(url: string): Promise<boolean> {
  const image = new Image();
  const size = new Promise<number>((resolve) => {
    image.onload = () => resolve(image.naturalWidth * image.naturalHeight);
    image.onerror = () => resolve(0);
  });
  image.src = url;
  const pixels = await size;
  return pixels > 0 && pixels <= MAX_PIXELS;
}
