/** Resizes animated GIFs with the page's libraries for decoding and encoding. */
import { loadScript } from "#shared/lib/loading/loadScript";
import { getBase64 } from "./encodings";

interface Frame {
  getImage(): HTMLCanvasElement;
  /** The delay is in hundredths of a second. */
  frameInfo: { delay: number };
}
interface Encoder {
  addFrame(frame: HTMLCanvasElement, options: { delay: number }): void;
  on(event: "finished", done: (gif: Blob) => void): void;
  render(): void;
}
interface Size {
  width: number;
  height: number;
}

const page = globalThis as {
  halvorapublicpath?: string;
  getFrames?(options: { url: string; frames: "all"; outputType: "canvas" }): Promise<Frame[]>;
  GIF?: new (options: object) => Encoder;
};

const SCRIPTS = ["js/vendor/gif.js", "js/vendor/gif-frames.min.js"];
const WORKER = "js/vendor/gif.worker.js";
/** Pixels in GIFs are either opaque or transparent. This alpha value is the limit. */
const MIN_OPAQUE_ALPHA = 128;

/** Draws the largest square in the middle of the frame. */
function drawFrame(source: HTMLCanvasElement, { width, height }: Size): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d")!;
  const side = Math.min(source.width, source.height);
  const [left, top] = [(source.width - side) / 2, (source.height - side) / 2];
  context.drawImage(source, left, top, side, side, 0, 0, width, height);
  const pixels = context.getImageData(0, 0, width, height);
  const { data } = pixels;
  // black pixels keep their alpha
  for (let i = 0; i < data.length; i += 4)
    if (data[i] || data[i + 1] || data[i + 2]) data[i + 3] = data[i + 3] < MIN_OPAQUE_ALPHA ? 0 : 255;
  context.putImageData(pixels, 0, 0);
  return canvas;
}

/** Older pages call this with `new`. */
export function resizeGif() {
  const path = page.halvorapublicpath || "/";
  let loading: Promise<string> | undefined;

  /** Returns the URL of the worker's code. It is fetched first, since a worker can't be started from another host. */
  async function load(): Promise<string> {
    const loadWorker = async () => {
      const response = await fetch(path + WORKER);
      if (!response.ok) throw new Error(`Status ${response.status}: ${WORKER}`);
      return URL.createObjectURL(new Blob([await response.text()], { type: "application/javascript" }));
    };
    const [workerUrl] = await Promise.all([loadWorker(), ...SCRIPTS.map((script) => loadScript(path + script))]);
    return workerUrl;
  }

  async function prepare(): Promise<void> {
    loading ??= load();
    await loading.catch((error: unknown) => {
      loading = undefined;
      throw error;
    });
  }

  async function resize(url: string, size: Size): Promise<string> {
    if (!page.getFrames) throw new Error("getFrames");
    if (!page.GIF) throw new Error("GIF");
    const frames = await page.getFrames({ url, frames: "all", outputType: "canvas" });
    const workerScript = await loading;
    const encoder = new page.GIF({ workers: 2, quality: 1, workerScript, transparent: "rgba(0, 0, 0, 0)" });
    for (const frame of frames)
      encoder.addFrame(drawFrame(frame.getImage(), size), { delay: 10 * frame.frameInfo.delay });
    const gif = await new Promise<Blob>((done) => {
      encoder.on("finished", done);
      encoder.render();
    });
    return getBase64(gif);
  }

  return { prepare, resize };
}
