/** Sends files as messages. Resolves to true once they are stored: then the outbox uploads them. */
import type { ChatDbKit } from "#entities/chat/kit/index";
import { useChatStore } from "#entities/chat/store/index";
import { picture, videoNote, voiceNote, type NoteOptions, type PictureOptions } from "./describeFile";
import { fileOf, fileSubmission, logSend, pictureOf, type NewFile } from "./newFile";
import { textSubmission } from "./sendText";

const currentKit = () => useChatStore().getDbKit();

export interface BatchFile extends PictureOptions {
  file: File;
  isPicture?: boolean;
}

/** Sends files in this order, with a text after them. Either all are stored, or nothing. */
export async function sendBatch(roomId: string, batch: readonly BatchFile[], text?: string): Promise<boolean> {
  const kit = currentKit();
  const batchId = crypto.randomUUID();
  const describe = ({ file, isPicture, ...options }: BatchFile) =>
    (isPicture ? pictureOf : fileOf)(file, { ...options, batchId });
  return await store(kit, roomId, await Promise.all(batch.map(describe)), text);
}

export const sendAudio = (roomId: string, file: File, options: NoteOptions = {}) =>
  store(currentKit(), roomId, [{ file, describe: voiceNote(options) }]);

export const sendVideoCircle = (roomId: string, file: File, options: NoteOptions = {}) =>
  store(currentKit(), roomId, [{ file, describe: videoNote(options) }]);

/** Downloads a picture from the web. A copy is sent, so that its server doesn't learn who views it. */
async function fetchPicture(kind: string, url: string, name: string, type?: string): Promise<File | undefined> {
  const response = await fetch(url, { referrerPolicy: "no-referrer" });
  if (!response.ok) {
    console.error(`Failed to fetch ${kind}:`, response.status);
    return undefined;
  }
  const bytes = await response.blob();
  return new File([bytes], name, { type: type ?? (bytes.type || "image/png") });
}

export async function sendGif(
  roomId: string,
  url: string,
  { w = 300, h = 300, title = "GIF" }: { w?: number; h?: number; title?: string } = {},
): Promise<boolean> {
  const kit = currentKit();
  const file = await fetchPicture("GIF", url, "animation.gif", "image/gif");
  return !!file && (await store(kit, roomId, [{ file, describe: picture({ w, h }, title) }]));
}

/** Sends a picture that combines two emoji. */
export async function sendStickerFrom(roomId: string, url: string): Promise<boolean> {
  const kit = currentKit();
  const file = await fetchPicture("kitchen emoji", url, "emoji-kitchen.png");
  return !!file && (await store(kit, roomId, [await pictureOf(file)]));
}

async function store(kit: ChatDbKit, roomId: string, newFiles: readonly NewFile[], text?: string): Promise<boolean> {
  const to = { roomId, senderId: kit.address };
  const files = newFiles.map((file) => fileSubmission(file, to));
  const texts = text ? [textSubmission({ ...to, content: text, batchId: newFiles[0].batchId })] : [];
  try {
    const messages = await kit.send(...files, ...texts);
    for (const [i, { payload }] of files.entries()) logSend(payload, "enqueued", { clientId: messages[i].clientId });
    return true;
  } catch (error) {
    console.error("[actions] files not stored:", error);
    for (const { message } of files) URL.revokeObjectURL(message.localBlobUrl!);
    return false;
  }
}
