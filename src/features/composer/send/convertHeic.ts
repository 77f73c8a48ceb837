const EXTENSION = /\.hei[cf]$/i;

const isHeic = ({ name, type }: File) => /^image\/hei[cf]/i.test(type) || EXTENSION.test(name);

let lastConversion: Promise<File> | undefined;

/**
 * Converts photos of iPhones, which only Apple's browsers can show. Returns other files, and those that fail, unchanged.
 */
export async function convertHeicToJpeg(file: File): Promise<File> {
  if (!isHeic(file)) return file;
  lastConversion = convertAfter(lastConversion, file); // one at a time: each needs some hundred megabytes of memory
  return await lastConversion;
}

async function convertAfter(before: Promise<File> | undefined, file: File): Promise<File> {
  await before;
  const worker = new Worker(new URL("./heic.worker.ts", import.meta.url), { type: "module" });
  try {
    const jpeg = await new Promise<Blob>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<Blob | string>) =>
        typeof data === "string" ? reject(new Error(data)) : resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message || "the converter did not start"));
      worker.postMessage(file);
    });
    return new File([jpeg], file.name.replace(EXTENSION, ".jpg"), { type: "image/jpeg" });
  } catch (error) {
    console.warn("[convertHeicToJpeg] conversion failed, sending original:", error);
    return file;
  } finally {
    worker.terminate();
  }
}
