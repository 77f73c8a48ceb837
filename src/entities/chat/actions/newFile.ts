/** Prepares files to be sent as messages. */
import { measurePicture, measureVideo } from "#entities/chat/files/index";
import { messageTypeFromMime, mimeTypeOf, normalizeMimeType } from "#entities/chat/messages/index";
import type { Submission } from "#entities/chat/outbox/index";
import { isNative } from "#shared/native/platform";
import { picture, plainFile, type Describe, type Origin, type PictureOptions } from "./describeFile";

export interface NewFile extends Origin {
  file: File;
  describe: Describe;
}

export async function pictureOf(file: File, options: PictureOptions = {}): Promise<NewFile> {
  const size = options.w ? {} : await measureFile(file);
  return { ...options, file, describe: picture({ ...options, ...size }) };
}

/** For any kind of file. Pictures and videos are still shown in the conversation. */
export const fileOf = async (file: File, origin: Origin = {}): Promise<NewFile> => ({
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

/** Some systems give files no type. */
const typeOf = ({ name, type }: File) => normalizeMimeType(type || mimeTypeOf(name));

/** The server needs a type to create thumbnails. */
function withType(file: File): File {
  const type = typeOf(file);
  return file.type === type ? file : new File([file], file.name, { type, lastModified: file.lastModified });
}

const LOG_NAMES = { "m.image": "image", "m.file": "file", "m.audio": "audio", "m.video": "videoCircle" };

export function logSend({ msgtype }: { msgtype: keyof typeof LOG_NAMES }, step: string, data: object): void {
  console.info(`[send][${isNative ? "native" : "web"}] ${LOG_NAMES[msgtype]}:${step}`, data);
}

export function fileSubmission(
  { file: given, describe, forwardedFrom, batchId }: NewFile,
  to: { roomId: string; senderId: string },
): Submission<"send_file"> {
  const file = withType(given);
  const { name, type: mimeType, size } = file;
  const { type, content, details, ...event } = describe(file);
  logSend(event, "start", { name, size });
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
