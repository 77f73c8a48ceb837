/** Decides what is loaded without a click once it is near the viewport. */
import { THUMBNAIL_SIDE } from "#entities/chat/media/index";
import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { loadThumbnail } from "./thumbnails";

export const loadsAutomatically = ({ type, fileInfo }: DisplayMessage): boolean =>
  type === "image" || type === "videoCircle" || (type === "audio" && fileInfo?.isVoice !== false);

/** The thumbnail of a picture. The server can't create one of an encrypted picture, and those of GIFs are not animated. */
export async function loadMessageThumbnail(chat: ChatStore, message: DisplayMessage): Promise<string | undefined> {
  const { type, fileInfo, roomId } = message;
  if (type !== "image" || !fileInfo || fileInfo.secrets?.keys || fileInfo.type === "image/gif") return undefined;
  return await loadThumbnail(chat, { url: fileInfo.url, side: THUMBNAIL_SIDE, roomId });
}
