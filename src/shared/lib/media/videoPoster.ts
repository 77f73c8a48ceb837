import { isCanvasProtected } from "./canvasProtection";

const MAX_SIDE_PX = 640;
const SEEK_S = 0.1;

/** A frame from the beginning of a video as an object URL, which the caller revokes. Undefined when the browser can't render it. */
export async function generateVideoPoster(url: string): Promise<string | undefined> {
  if (isCanvasProtected()) return undefined;
  const video = document.createElement("video");
  Object.assign(video, { muted: true, playsInline: true, preload: "auto", crossOrigin: "anonymous", src: url });
  const on = (event: string) =>
    new Promise((resolve, reject) => {
      video.addEventListener(event, resolve, { once: true });
      video.addEventListener("error", reject, { once: true });
    });
  try {
    await on("loadedmetadata"); // iPhones load no more until the video plays or seeks
    const duration = video.duration || Infinity; // unknown in some recordings
    const seeked = on("seeked");
    video.currentTime = Math.min(SEEK_S, Math.max(0, duration - SEEK_S));
    await seeked;
    const { videoWidth, videoHeight } = video;
    const scale = Math.min(MAX_SIDE_PX / Math.max(videoWidth, videoHeight), 1);
    const canvas = document.createElement("canvas");
    canvas.width = Math.max(1, Math.round(videoWidth * scale));
    canvas.height = Math.max(1, Math.round(videoHeight * scale));
    canvas.getContext("2d")!.drawImage(video, 0, 0, canvas.width, canvas.height);
    const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/jpeg", 0.8));
    return picture ? URL.createObjectURL(picture) : undefined;
  } catch {
    return undefined;
  } finally {
    video.removeAttribute("src");
    video.load();
  }
}
