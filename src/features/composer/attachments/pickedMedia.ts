/** Pictures and videos that were picked for a room and are not sent yet. They are lost when the page closes. */
import { measurePicture, showableUrl } from "#entities/chat/files/index";
import { convertHeicToJpeg } from "../send/convertHeic";

export interface PickedMedia {
  id: number;
  file: File;
  type: "image" | "video";
  /** The preview is loaded, or the browser can't show the file. */
  isReady: boolean;
  /** Resolves when the file can be sent: photos of iPhones have to be converted first. */
  preparation?: Promise<void>;
  /** Undefined if this browser can't show the file. */
  previewUrl?: string;
  w?: number;
  h?: number;
}

export interface PickedBatch {
  files: PickedMedia[];
  /** The file that is shown large. */
  activeIndex: number;
  caption: string;
  captionAbove: boolean;
  sending: boolean;
}

export async function prepareMedia(item: PickedMedia, isWanted: () => boolean): Promise<void> {
  const file = await convertHeicToJpeg(item.file);
  const url = URL.createObjectURL(file);
  Object.assign(item, { file, ...(item.type === "image" && (await measurePicture(url))) });
  void showPreview(item, url, isWanted);
}

async function showPreview(item: PickedMedia, url: string, isWanted: () => boolean): Promise<void> {
  const previewUrl = item.type === "image" ? await showableUrl(url) : url;
  Object.assign(item, { isReady: true, previewUrl });
  if (previewUrl !== url) URL.revokeObjectURL(url);
  if (!isWanted()) releaseMedia(item);
}

export function releaseMedia({ previewUrl }: PickedMedia): void {
  if (previewUrl) URL.revokeObjectURL(previewUrl);
}
