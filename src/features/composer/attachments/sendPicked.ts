/** Both tell whether it was stored: all of it, or nothing. The account may be left while they work. */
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

/** In the order in which they were picked. The caption belongs to the last picture; videos have none, so it follows them. */
export async function sendPicked(chat: ChatStore, roomId: string, batch: PickedBatch): Promise<boolean> {
  if (!isReadyToSend(chat)) return false;
  const { captionAbove } = batch;
  const caption = batch.caption.trim();
  const files = [...batch.files]; // more may be dropped meanwhile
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
