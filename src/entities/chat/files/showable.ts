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

export const isShowableSize = ({ w, h }: { w: number; h: number }) => w * h > 0 && w * h <= MAX_PIXELS;

export const isShowablePicture = async (url: string) => isShowableSize(await measurePicture(url));
