/** What comes without being asked for, once it is near the view. Other servers than ours would learn who looks at it. */
import { downloadUrls } from "#entities/chat/matrix/index";
import { THUMBNAIL_SIDE } from "#entities/chat/media/index";
import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { loadSmallPicture } from "./smallPicture";

export function comesUnasked({ type, fileInfo }: DisplayMessage, baseUrl: string): boolean {
  const isWanted = type === "image" || type === "videoCircle" || (type === "audio" && fileInfo?.isVoice !== false);
  return isWanted && !!fileInfo && downloadUrls(fileInfo.url, baseUrl).length > 0;
}

/** The server's small version of a picture. It has none of what it cannot read, and its small pictures do not move. */
export async function findThumbnail(chat: ChatStore, message: DisplayMessage): Promise<string | undefined> {
  const { type, fileInfo, roomId } = message;
  if (type !== "image" || !fileInfo || fileInfo.secrets?.keys || fileInfo.type === "image/gif") return undefined;
  return await loadSmallPicture(chat, { url: fileInfo.url, side: THUMBNAIL_SIDE, roomId });
}
