const EXTENSION = /\.hei[cf]$/i;

const isHeic = ({ name, type }: File) => /^image\/hei[cf]/i.test(type) || EXTENSION.test(name);

let last: Promise<File> | undefined;

/** Only Apple's browsers show such photos as they are. What can't be converted is left as it is; so is any other file. */
export async function convertHeicToJpeg(file: File): Promise<File> {
  if (!isHeic(file)) return file;
  const before = last;
  return await (last = convertAfter(before, file)); // one at a time: each takes some hundred megabytes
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
