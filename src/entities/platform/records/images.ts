/** Pictures that a record carries inline until they are uploaded. */
export interface UploadingApp {
  imageUploader?: { upload(picture: { base64: string; type?: string }): Promise<string> };
}

export const isInline = (image: string): boolean => image.includes("data:image");

async function upload(app: UploadingApp, picture: { base64: string; type?: string }): Promise<string> {
  if (!app.imageUploader) throw new Error("No image uploader");
  return app.imageUploader.upload(picture);
}

/** Uploads a record's picture if it is still inline, and stores its URL. `done` gets the error, if any. */
export async function uploadOne(
  base64: string,
  app: UploadingApp,
  setUrl: (address: string) => void,
  done: (error?: unknown) => void,
  type?: string,
): Promise<void> {
  const [, data] = base64.split(",");
  if (!isInline(base64) || !data) return done();
  try {
    setUrl(await upload(app, type ? { base64, type } : { base64 }));
  } catch (error) {
    return done(error);
  }
  done();
}

/** The URLs of all pictures. If an upload fails, that picture stays inline. */
export const uploadAll = (app: UploadingApp, images: string[]): Promise<string[]> =>
  Promise.all(images.map((base64) => (isInline(base64) ? upload(app, { base64 }).catch(() => base64) : base64)));
