/** Files that leave as messages. `true` when one is stored: it stands in the conversation then, and the outbox uploads it. */
import { measurePicture, measureVideo } from "#entities/chat/files/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { messageTypeFromMime, mimeTypeOf, normalizeMimeType } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import { isNative } from "#shared/native/platform";
import {
  picture,
  plainFile,
  videoNote,
  voiceNote,
  type Describe,
  type NoteOptions,
  type Origin,
  type PictureOptions,
} from "./describeFile";

const currentKit = () => useChatStore().getDbKit();

export async function sendImage(
  roomId: string,
  file: File,
  options: PictureOptions = {},
  kit = currentKit(),
): Promise<boolean> {
  const size = options.w ? {} : await measureFile(file);
  return await store(kit, roomId, file, picture({ ...options, ...size }), options);
}

/** Of any kind; what can be shown is shown all the same. */
export async function sendFile(roomId: string, file: File, options: Origin = {}, kit = currentKit()): Promise<boolean> {
  return await store(kit, roomId, file, plainFile(await measureFile(file)), options);
}

export const sendAudio = (roomId: string, file: File, options: NoteOptions = {}, kit = currentKit()) =>
  store(kit, roomId, file, voiceNote(options), options);

export const sendVideoCircle = (roomId: string, file: File, options: NoteOptions = {}, kit = currentKit()) =>
  store(kit, roomId, file, videoNote(options), options);

/** A picture from the web. It is sent as a copy, so that its server does not learn who looks at it. */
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
  return !!file && (await store(kit, roomId, file, picture({ w, h }, title), {}));
}

/** A picture that joins two emoji. */
export async function sendStickerFrom(roomId: string, url: string): Promise<boolean> {
  const kit = currentKit();
  const file = await fetchPicture("kitchen emoji", url, "emoji-kitchen.png");
  return !!file && (await sendImage(roomId, file, {}, kit));
}

async function measureFile(file: File): Promise<{ w?: number; h?: number; duration?: number }> {
  const kind = messageTypeFromMime(typeOf(file));
  if (kind !== "image" && kind !== "video") return {};
  const url = URL.createObjectURL(file);
  const size = await (kind === "image" ? measurePicture(url) : measureVideo(url));
  URL.revokeObjectURL(url);
  return size;
}

/** Some systems name none. */
const typeOf = ({ name, type }: File) => normalizeMimeType(type || mimeTypeOf(name));

/** The server needs a type to make small versions of pictures. */
function withType(file: File): File {
  const type = typeOf(file);
  return file.type === type ? file : new File([file], file.name, { type, lastModified: file.lastModified });
}

const steps = { "m.image": "image", "m.file": "file", "m.audio": "audio", "m.video": "videoCircle" };

function logSend(step: string, data: object): void {
  console.info(`[send][${isNative ? "native" : "web"}] ${step}`, data);
}

async function store(
  { address, outbox }: ChatDbKit,
  roomId: string,
  given: File,
  describe: Describe,
  { forwardedFrom, batchId }: Origin,
): Promise<boolean> {
  const file = withType(given);
  const { name, type: mimeType, size } = file;
  const { type, content, details, ...event } = describe(file);
  logSend(`${steps[event.msgtype]}:start`, { name, size });
  const localBlobUrl = URL.createObjectURL(file);
  const fileInfo = { name, type: mimeType, size, url: localBlobUrl, ...details };
  const message = { roomId, senderId: address, type, content, fileInfo, localBlobUrl, uploadProgress: 0 };
  const origin = forwardedFrom && { forwardedFrom };
  try {
    const payload = { fileName: name, mimeType, ...event, ...origin, batchId };
    const { clientId } = await outbox.submit({ ...message, ...origin }, "send_file", payload, file);
    logSend(`${steps[event.msgtype]}:enqueued`, { clientId });
    return true;
  } catch (error) {
    console.error("[actions] file not stored:", error);
    URL.revokeObjectURL(localBlobUrl);
    return false;
  }
}
