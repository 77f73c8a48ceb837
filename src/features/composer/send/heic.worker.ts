/** Converts photos of iPhones to JPEG. The decoder is large, so only this worker loads it. */
import libheif from "libheif-js/libheif-wasm/libheif-bundle.mjs";
import { isCanvasProtected } from "#shared/lib/media/canvasProtection";

const QUALITY = 0.85;

async function toJpeg(photo: Blob): Promise<Blob> {
  if (isCanvasProtected(new OffscreenCanvas(1, 1))) throw new Error("the browser blocks reading from a canvas");
  const [image] = new (libheif().HeifDecoder)().decode(new Uint8Array(await photo.arrayBuffer()));
  if (!image) throw new Error("no picture in it");
  const canvas = new OffscreenCanvas(image.get_width(), image.get_height());
  const context = canvas.getContext("2d")!;
  const pixels = context.createImageData(canvas.width, canvas.height);
  await new Promise<void>((resolve, reject) =>
    image.display(pixels, (shown) => (shown ? resolve() : reject(new Error("the picture can't be decoded")))),
  );
  context.putImageData(pixels, 0, 0);
  return await canvas.convertToBlob({ type: "image/jpeg", quality: QUALITY });
}

addEventListener("message", async ({ data }: MessageEvent<Blob>) => {
  try {
    postMessage(await toJpeg(data));
  } catch (error) {
    postMessage(String(error));
  }
});
