/** What comes without being asked for, once it is near the view. */
import { THUMBNAIL_SIDE } from "#entities/chat/media/index";
import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { loadThumbnail } from "./thumbnails";

export const loadsAutomatically = ({ type, fileInfo }: DisplayMessage): boolean =>
  type === "image" || type === "videoCircle" || (type === "audio" && fileInfo?.isVoice !== false);

/** The server's small version of a picture. It has none of what it cannot read, and its small pictures do not move. */
export async function loadMessageThumbnail(chat: ChatStore, message: DisplayMessage): Promise<string | undefined> {
  const { type, fileInfo, roomId } = message;
  if (type !== "image" || !fileInfo || fileInfo.secrets?.keys || fileInfo.type === "image/gif") return undefined;
  return await loadThumbnail(chat, { url: fileInfo.url, side: THUMBNAIL_SIDE, roomId });
}
