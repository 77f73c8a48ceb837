/** Pictures of a report: small, and drawn anew, so that nothing but the picture itself leaves the device. */
import { askTracker } from "./issueTracker";

const WIDEST = 800;

export interface ReportPicture {
  /** A JPEG file in Base64. */
  content: string;
  /** Once it has been uploaded. */
  url?: string;
  /** Why it has not been. */
  error?: string;
}

/** Rejects what can't be read as a picture. */
export async function readPicture(file: Blob): Promise<ReportPicture> {
  const image = await createImageBitmap(file);
  const scale = Math.min(1, WIDEST / image.width);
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

/** Sets its address, or why there is none. */
export async function uploadScreenshot(picture: ReportPicture, index: number): Promise<void> {
  const name = `${Date.now()}-${index}.jpg`;
  const { content } = picture;
  try {
    const answer = await askTracker("PUT", `contents/bug-screenshots/${name}`, {
      message: `bug-report: screenshot ${name}`,
      content,
    });
    if (!answer.ok) throw new Error(`upload ${answer.status}: ${(await answer.text()).slice(0, 200)}`);
    picture.url = (await answer.json()).content.download_url;
  } catch (error) {
    picture.error = error instanceof Error ? error.message : "network error";
  }
}
