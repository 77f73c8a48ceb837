import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, FileInfo, FileSecrets } from "#entities/chat/types";

interface FileFields {
  url?: unknown;
  secrets?: FileSecrets;
}

/**
 * Finds the file of an own message that earlier versions stored with a blob URL, which is no longer valid. Fetches the event
 * from the server, and stores its URL.
 */
export async function findServerFile(
  chat: ChatStore,
  { roomId, id, fileInfo }: DisplayMessage,
): Promise<FileInfo | undefined> {
  if (!id.startsWith("$") || !fileInfo) return undefined;
  const event = await chat.service.fetchRoomEvent(roomId, id);
  const content = (event?.content ?? {}) as FileFields & { info?: FileFields; pbody?: FileFields };
  const { url, secrets = content.info?.secrets ?? content.pbody?.secrets } = content;
  if (typeof url !== "string") return undefined;
  const found = { ...fileInfo, url, ...(secrets && { secrets }) };
  await chat
    .getDbKit()
    .messages.updateFileInfo(id, found)
    .catch((error) => console.warn("[files] found address not stored:", error));
  return found;
}
