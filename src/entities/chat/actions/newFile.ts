/** A file on its way into a conversation. */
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

/** Of any kind; what can be shown is shown all the same. */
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

/** Some systems name none. */
const typeOf = ({ name, type }: File) => normalizeMimeType(type || mimeTypeOf(name));

/** The server needs a type to make small versions of pictures. */
function withType(file: File): File {
  const type = typeOf(file);
  return file.type === type ? file : new File([file], file.name, { type, lastModified: file.lastModified });
}

const steps = { "m.image": "image", "m.file": "file", "m.audio": "audio", "m.video": "videoCircle" };

export function logSend({ msgtype }: { msgtype: keyof typeof steps }, step: string, data: object): void {
  console.info(`[send][${isNative ? "native" : "web"}] ${steps[msgtype]}:${step}`, data);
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
