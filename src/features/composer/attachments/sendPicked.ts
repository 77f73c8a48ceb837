/**
 * Puts picked files into the outbox. Both functions store all of them or none, and return whether they did. The user may
 * leave the account meanwhile.
 */
import { sendBatch } from "#entities/chat/actions/index";
import type { ChatStore } from "#entities/chat/store/index";
import { convertHeicToJpeg } from "../send/convertHeic";
import { reportSendError } from "../sendError";
import { releaseMedia, type PickedBatch } from "./pickedMedia";

function isReadyToSend({ chatDbKitRef }: ChatStore): boolean {
  if (!chatDbKitRef) reportSendError("dbNotReady");
  return !!chatDbKitRef;
}

export async function sendFiles(chat: ChatStore, roomId: string, files: readonly File[]): Promise<boolean> {
  if (!files.length || !isReadyToSend(chat)) return false;
  const converted = await Promise.all(files.map(convertHeicToJpeg));
  if (chat.closeSignal.aborted) return false;
  const isStored = await sendBatch(
    roomId,
    converted.map((file) => ({ file })),
  );
  if (!isStored) reportSendError("unknown", { names: files.map(({ name }) => name) });
  return isStored;
}

/**
 * Keeps the order. The last picture gets the caption; without a picture it follows as a text, since videos have no
 * captions.
 */
export async function sendPicked(chat: ChatStore, roomId: string, batch: PickedBatch): Promise<boolean> {
  if (!isReadyToSend(chat)) return false;
  const { captionAbove } = batch;
  const caption = batch.caption.trim();
  const files = [...batch.files]; // the user may add more meanwhile
  const captioned = caption && files.findLast(({ type }) => type === "image");
  const media = files.map((item) => {
    const { file, type, w, h } = item;
    return { file, isPicture: type === "image", w, h, ...(item === captioned && { caption, captionAbove }) };
  });
  const isStored = await sendBatch(roomId, media, captioned ? undefined : caption);
  if (!isStored) reportSendError("filesUnsent");
  else {
    batch.files = batch.files.filter((item) => !files.includes(item));
    batch.activeIndex = 0;
    batch.caption = "";
    files.forEach(releaseMedia);
  }
  return isStored;
}
