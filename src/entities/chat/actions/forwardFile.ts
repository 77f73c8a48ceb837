import { fileOf } from "#entities/chat/files/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { DisplayMessage, Forwardable } from "#entities/chat/types";
import { removeSharedCopy, sharedUriToBlob } from "#shared/native/sharedFile";
import type { Origin } from "./describeFile";
import { sendAudio, sendFile, sendImage, sendVideoCircle } from "./sendFile";

const senders = { image: sendImage, audio: sendAudio, videoCircle: sendVideoCircle };

const isMessage = (source: Forwardable): source is DisplayMessage => !!source.id && !!source.roomId;

/** Rooms have keys of their own, so the file is read here and sent anew. False when it is not to be had. */
export async function forwardFile(
  kit: ChatDbKit,
  source: Forwardable,
  toRoomId: string,
  origin: Origin,
): Promise<boolean> {
  const { name, type, url } = source.fileInfo!;
  const address = isMessage(source) ? await fileOf(source).load() : url; // or another application has shared it
  if (!address) return false;
  const bytes = await sharedUriToBlob(address, type);
  const file = new File([bytes], name || "forwarded", { type: type || bytes.type });
  const send = source.type in senders ? senders[source.type as keyof typeof senders] : sendFile;
  const isSent = await send(toRoomId, file, { ...source.fileInfo, ...origin }, kit);
  if (isSent && !isMessage(source)) await removeSharedCopy(address);
  return isSent;
}
