export const AVATAR_SIZE = 200;

export class ImageUploadError extends Error {
  override readonly name = "ImageUploadError";
  /** The HTTP status of a failed upload. */
  readonly status?: number;

  constructor(message: string, status?: number) {
    super(message);
    this.status = status;
  }
}

/** Crops a picture to its centre square and returns it as a small JPEG file. */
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
  context.fillStyle = "#fff"; // JPEG has no transparency, and would make it black
  context.fillRect(0, 0, edge, edge);
  context.imageSmoothingQuality = "high";
  context.drawImage(image, (image.width - side) / 2, (image.height - side) / 2, side, side, 0, 0, edge, edge);
  image.close();
  const jpeg = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/jpeg", 0.85));
  if (!jpeg?.size) throw new ImageUploadError("Canvas produced empty blob");
  const name = picture instanceof File ? picture.name.replace(/\.[^.]*$/, "") : "avatar";
  return new File([jpeg], `${name || "avatar"}.jpg`, { type: "image/jpeg" });
}

/** As above, as a data URL. */
export async function fileToAvatarBase64(file: File): Promise<string> {
  if (!file.type.startsWith("image/")) throw new ImageUploadError("File is not an image");
  const avatar = await resizeAvatarImage(file);
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new ImageUploadError("Failed to read file"));
    reader.readAsDataURL(avatar);
  });
}
