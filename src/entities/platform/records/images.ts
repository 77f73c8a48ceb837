/** Pictures that a record carries inline until they are uploaded. */
export interface UploadingApp {
  imageUploader?: { upload(picture: { base64: string; type?: string }): Promise<string> };
}

export const isInline = (image: string): boolean => image.includes("data:image");

async function upload(app: UploadingApp, picture: { base64: string; type?: string }): Promise<string> {
  if (!app.imageUploader) throw new Error("No image uploader");
  return app.imageUploader.upload(picture);
}

/** Uploads a record's picture if it still carries it, and keeps the address. `done` gets the failure, if there is one. */
export async function uploadOne(
  base64: string,
  app: UploadingApp,
  keep: (address: string) => void,
  done: (error?: unknown) => void,
  type?: string,
): Promise<void> {
  const [, data] = base64.split(",");
  if (!isInline(base64) || !data) return done();
  try {
    keep(await upload(app, type ? { base64, type } : { base64 }));
  } catch (error) {
    return done(error);
  }
  done();
}

/** The addresses of all pictures; one whose upload fails stays as it is. */
export const uploadAll = (app: UploadingApp, images: string[]): Promise<string[]> =>
  Promise.all(images.map((base64) => (isInline(base64) ? upload(app, { base64 }).catch(() => base64) : base64)));
