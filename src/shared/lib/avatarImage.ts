export const AVATAR_SIZE = 200;

export class ImageUploadError extends Error {
  override readonly name = "ImageUploadError";
}

/** The centre square of a picture as a small JPEG file. */
export async function resizeAvatarImage(picture: Blob, edge = AVATAR_SIZE): Promise<File> {
  const image = await createImageBitmap(picture).catch(() => {
    throw new ImageUploadError("Failed to decode image");
  });
  const side = Math.min(image.width, image.height);
  if (!side) throw new ImageUploadError("Image has invalid dimensions");
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = edge;
  const context = canvas.getContext("2d");
  if (!context) throw new ImageUploadError("Canvas 2D context unavailable");
  context.imageSmoothingQuality = "high";
  context.drawImage(image, (image.width - side) / 2, (image.height - side) / 2, side, side, 0, 0, edge, edge);
  image.close();
  const jpeg = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/jpeg", 0.85));
  if (!jpeg?.size) throw new ImageUploadError("Canvas produced empty blob");
  const name = picture instanceof File ? picture.name.replace(/\.[^.]*$/, "") : "avatar";
  return new File([jpeg], `${name || "avatar"}.jpg`, { type: "image/jpeg" });
}
