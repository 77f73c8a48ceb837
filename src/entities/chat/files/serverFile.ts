import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, FileInfo, FileSecrets } from "#entities/chat/types";

interface Described {
  url?: unknown;
  secrets?: FileSecrets;
}

/**
 * An own message that earlier versions left with an address of a page that is gone: asks the server for the event, and
 * stores what it says.
 */
export async function findServerFile(
  chat: ChatStore,
  { roomId, id, fileInfo }: DisplayMessage,
): Promise<FileInfo | undefined> {
  if (!id.startsWith("$") || !fileInfo) return undefined;
  const event = await chat.service.fetchRoomEvent(roomId, id);
  const content = (event?.content ?? {}) as Described & { info?: Described; pbody?: Described };
  const { url, secrets = content.info?.secrets ?? content.pbody?.secrets } = content;
  if (typeof url !== "string") return undefined;
  const found = { ...fileInfo, url, ...(secrets && { secrets }) };
  await chat
    .getDbKit()
    .messages.updateFileInfo(id, found)
    .catch((error) => console.warn("[files] found address not stored:", error));
  return found;
}
