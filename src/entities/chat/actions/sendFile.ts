/** Files that leave as messages. `true` when one is stored: it stands in the conversation then, and the outbox uploads it. */
import { measurePicture, measureVideo } from "#entities/chat/files/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { messageTypeFromMime, mimeTypeOf, normalizeMimeType } from "#entities/chat/messages/index";
import type { Submission } from "#entities/chat/outbox/index";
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

interface NewFile extends Origin {
  file: File;
  describe: Describe;
}

const currentKit = () => useChatStore().getDbKit();

export async function sendImage(
  roomId: string,
  file: File,
  options: PictureOptions = {},
  kit = currentKit(),
): Promise<boolean> {
  return await store(kit, roomId, [await pictureOf(file, options)]);
}

/** Of any kind; what can be shown is shown all the same. */
export async function sendFile(roomId: string, file: File, options: Origin = {}, kit = currentKit()): Promise<boolean> {
  return await store(kit, roomId, [await fileOf(file, options)]);
}

export interface BatchFile extends PictureOptions {
  file: File;
  isPicture?: boolean;
}

/** What leaves together, in its order, and words that follow it: all is stored, or nothing. */
export async function sendBatch(roomId: string, batch: readonly BatchFile[], words?: string): Promise<boolean> {
  const kit = currentKit();
  const batchId = crypto.randomUUID();
  const describe = ({ file, isPicture, ...options }: BatchFile) =>
    (isPicture ? pictureOf : fileOf)(file, { ...options, batchId });
  return await store(kit, roomId, await Promise.all(batch.map(describe)), words);
}

export const sendAudio = (roomId: string, file: File, options: NoteOptions = {}, kit = currentKit()) =>
  store(kit, roomId, [{ file, describe: voiceNote(options), ...options }]);

export const sendVideoCircle = (roomId: string, file: File, options: NoteOptions = {}, kit = currentKit()) =>
  store(kit, roomId, [{ file, describe: videoNote(options), ...options }]);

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
  return !!file && (await store(kit, roomId, [{ file, describe: picture({ w, h }, title) }]));
}

/** A picture that joins two emoji. */
export async function sendStickerFrom(roomId: string, url: string): Promise<boolean> {
  const kit = currentKit();
  const file = await fetchPicture("kitchen emoji", url, "emoji-kitchen.png");
  return !!file && (await sendImage(roomId, file, {}, kit));
}

async function pictureOf(file: File, options: PictureOptions): Promise<NewFile> {
  const size = options.w ? {} : await measureFile(file);
  return { ...options, file, describe: picture({ ...options, ...size }) };
}

const fileOf = async (file: File, origin: Origin): Promise<NewFile> => ({
  ...origin,
  file,
  describe: plainFile(await measureFile(file)),
});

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

function submissionOf(
  { file: given, describe, forwardedFrom, batchId }: NewFile,
  to: { roomId: string; senderId: string },
): Submission<"send_file"> {
  const file = withType(given);
  const { name, type: mimeType, size } = file;
  const { type, content, details, ...event } = describe(file);
  logSend(`${steps[event.msgtype]}:start`, { name, size });
  const localBlobUrl = URL.createObjectURL(file);
  const fileInfo = { name, type: mimeType, size, url: localBlobUrl, ...details };
  const origin = forwardedFrom && { forwardedFrom };
  return {
    message: { ...to, type, content, fileInfo, localBlobUrl, uploadProgress: 0, ...origin },
    type: "send_file",
    payload: { fileName: name, mimeType, ...event, ...origin, batchId },
    file,
  };
}

/** All of them, and the words that follow them; or nothing, also when the page closes meanwhile. */
async function store(
  { address, outbox, eventWriter }: ChatDbKit,
  roomId: string,
  newFiles: readonly NewFile[],
  words?: string,
): Promise<boolean> {
  const to = { roomId, senderId: address };
  const files = newFiles.map((file) => submissionOf(file, to));
  const payload = { content: words!, batchId: newFiles[0].batchId };
  const text = words && ({ message: { ...to, content: words }, type: "send_message", payload } as const);
  try {
    const stored = await outbox.submitAll(text ? [...files, text] : files);
    files.forEach((file, i) => {
      logSend(`${steps[file.payload.msgtype]}:enqueued`, { clientId: stored[i].clientId });
    });
    if (text) eventWriter.addLinkPreview(stored.at(-1)!);
    return true;
  } catch (error) {
    console.error("[actions] files not stored:", error);
    for (const { message } of files) URL.revokeObjectURL(message.localBlobUrl!);
    return false;
  }
}
