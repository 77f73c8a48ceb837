/** Pictures and videos that were picked for a room and are not sent yet. Only this page holds them. */
import { isShowableSize, measurePicture } from "#entities/chat/files/index";
import { convertHeicToJpeg } from "../send/convertHeic";

export interface PickedMedia {
  id: number;
  file: File;
  type: "image" | "video";
  /** An iPhone's photo has to be converted first. */
  isReady: boolean;
  preparation?: Promise<void>;
  /** Nothing for what this browser can't show. */
  previewUrl?: string;
  w?: number;
  h?: number;
}

export interface PickedBatch {
  files: PickedMedia[];
  /** The one that is shown large. */
  activeIndex: number;
  caption: string;
  captionAbove: boolean;
  sending: boolean;
}

export async function prepareMedia(item: PickedMedia, isWanted: () => boolean): Promise<void> {
  const file = await convertHeicToJpeg(item.file);
  const previewUrl = URL.createObjectURL(file);
  const size = item.type === "image" ? await measurePicture(previewUrl) : undefined;
  const canShow = !size || isShowableSize(size);
  Object.assign(item, { file, ...size, isReady: true });
  if (canShow && isWanted()) item.previewUrl = previewUrl;
  else URL.revokeObjectURL(previewUrl);
}

export function releaseMedia({ previewUrl }: PickedMedia): void {
  if (previewUrl) URL.revokeObjectURL(previewUrl);
}
