/** Screenshots for a report. They are scaled down and encoded again, which removes metadata such as the location. */
import { requestTracker } from "./issueTracker";

const MAX_WIDTH_PX = 800;

export interface ReportPicture {
  /** A JPEG file in Base64. */
  content: string;
  /** Set after the upload. */
  url?: string;
  /** Set if the upload failed. */
  error?: string;
}

/** Rejects files that are no pictures. */
export async function readPicture(file: Blob): Promise<ReportPicture> {
  const image = await createImageBitmap(file);
  const scale = Math.min(1, MAX_WIDTH_PX / image.width);
  const canvas = document.createElement("canvas");
  canvas.width = Math.round(image.width * scale);
  canvas.height = Math.max(1, Math.round(image.height * scale));
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#fff"; // JPEG has no transparency, and would make it black
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  image.close();
  return { content: canvas.toDataURL("image/jpeg", 0.5).split(",")[1] };
}

/** Sets `url` or `error`. */
export async function uploadScreenshot(picture: ReportPicture, index: number): Promise<void> {
  const name = `${Date.now()}-${index}.jpg`;
  const { content } = picture;
  try {
    const response = await requestTracker("PUT", `contents/bug-screenshots/${name}`, {
      message: `bug-report: screenshot ${name}`,
      content,
    });
    if (!response.ok) throw new Error(`upload ${response.status}: ${(await response.text()).slice(0, 200)}`);
    picture.url = (await response.json()).content.download_url;
  } catch (error) {
    picture.error = error instanceof Error ? error.message : "network error";
  }
}
