/** Both tell whether anything was stored. What was not is named; the account may be left while they work. */
import { sendFile, sendImage, sendText } from "#entities/chat/actions/index";
import type { ChatStore } from "#entities/chat/store/index";
import { convertHeicToJpeg } from "../send/convertHeic";
import { reportSendError } from "../sendError";
import { releaseMedia, type PickedBatch, type PickedMedia } from "./pickedMedia";

function isReadyToSend({ service, chatDbKitRef }: ChatStore): boolean {
  const problem = !service.isReady() ? "matrixNotReady" : !chatDbKitRef ? "dbNotReady" : undefined;
  if (problem) reportSendError(problem);
  return !problem;
}

export async function sendFiles(chat: ChatStore, roomId: string, files: readonly File[]): Promise<boolean> {
  if (!files.length || !isReadyToSend(chat)) return false;
  const unsent: string[] = [];
  const batchId = crypto.randomUUID();
  for (const file of await Promise.all(files.map(convertHeicToJpeg))) {
    if (chat.ending.aborted) return false;
    if (!(await sendFile(roomId, file, { batchId }))) unsent.push(file.name);
  }
  if (unsent.length) reportSendError("unknown", { names: unsent });
  return unsent.length < files.length;
}

/** In the order in which they were picked. The caption belongs to the last picture; videos have none, so it follows them. */
export async function sendBatch(chat: ChatStore, roomId: string, batch: PickedBatch): Promise<boolean> {
  if (!isReadyToSend(chat)) return false;
  const { caption, captionAbove } = batch;
  const files = [...batch.files]; // more may be dropped meanwhile
  const captioned = caption.trim() ? files.findLast(({ type }) => type === "image") : undefined;
  const sent = new Set<PickedMedia>();
  const batchId = crypto.randomUUID();
  for (const item of files) {
    if (chat.ending.aborted) return false;
    const { file, type, w, h } = item;
    const words = item === captioned ? { caption, captionAbove } : {};
    const isStored = await (type === "image"
      ? sendImage(roomId, file, { w, h, ...words, batchId })
      : sendFile(roomId, file, { batchId }));
    if (isStored) sent.add(item);
  }
  batch.files = batch.files.filter((item) => !sent.has(item));
  batch.activeIndex = 0;
  sent.forEach(releaseMedia);
  if (captioned && sent.has(captioned)) batch.caption = "";
  if (batch.files.length) reportSendError("filesUnsent");
  else if (batch.caption.trim() && !(await sendText(roomId, batch.caption))) reportSendError("unknown");
  return sent.size > 0;
}
