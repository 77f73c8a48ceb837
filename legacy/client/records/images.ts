/** Pictures that a record carries inline until they are uploaded. */
export interface UploadingApp {
  imageUploader?: { upload(picture: { base64: string; type?: string }): Promise<string> };
}

export const isInline = (image: string): boolean => image.includes("data:image");

/** Gives the picture's address. */
export async function uploadImage(app: UploadingApp, base64: string, type?: string): Promise<string> {
  if (!app.imageUploader) throw new Error("No image uploader");
  return app.imageUploader.upload(type ? { base64, type } : { base64 });
}
