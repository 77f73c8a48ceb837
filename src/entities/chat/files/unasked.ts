/** What comes without being asked for, once it is near the view. Other servers than ours would learn who looks at it. */
import { downloadUrls, thumbnailUrls } from "#entities/chat/matrix/index";
import type { DisplayMessage } from "#entities/chat/types";
import { isShowablePicture } from "./showable";

export function comesUnasked({ type, fileInfo }: DisplayMessage, baseUrl: string): boolean {
  const isWanted = type === "image" || type === "videoCircle" || (type === "audio" && fileInfo?.isVoice !== false);
  return isWanted && !!fileInfo && downloadUrls(fileInfo.url, baseUrl).length > 0;
}

/** The server's small version of a picture. It has none of what it cannot read, and its small pictures do not move. */
export async function findThumbnail({ type, fileInfo }: DisplayMessage, baseUrl: string): Promise<string | undefined> {
  if (type !== "image" || !fileInfo || fileInfo.secrets?.keys || fileInfo.type === "image/gif") return undefined;
  for (const url of thumbnailUrls(fileInfo.url, baseUrl)) if (await isShowablePicture(url)) return url;
  return undefined;
}
