import { fileOf as messageFileOf } from "#entities/chat/files/index";
import type { Submission } from "#entities/chat/outbox/index";
import type { DisplayMessage, Forwardable } from "#entities/chat/types";
import { sharedUriToBlob } from "#shared/native/sharedFile";
import { videoNote, voiceNote, type NoteOptions, type Origin } from "./describeFile";
import { fileOf, fileSubmission, pictureOf, type NewFile } from "./newFile";

export const isMessage = (source: Forwardable): source is DisplayMessage => !!source.id && !!source.roomId;

const kinds: Partial<Record<string, (file: File, options: NoteOptions) => NewFile | Promise<NewFile>>> = {
  image: pictureOf,
  audio: (file, options) => ({ ...options, file, describe: voiceNote(options) }),
  videoCircle: (file, options) => ({ ...options, file, describe: videoNote(options) }),
};

/** Downloads the file and sends it again, since each room has its own keys. Undefined if it can't be downloaded. */
export async function forwardedFile(
  source: Forwardable,
  to: { roomId: string; senderId: string },
  origin: Origin,
): Promise<Submission | undefined> {
  const { name, type, url } = source.fileInfo!;
  // a file that is not from a message was shared by another application
  const fileUrl = isMessage(source) ? await messageFileOf(source).load() : url;
  if (!fileUrl) return undefined;
  const bytes = await sharedUriToBlob(fileUrl, type);
  const file = new File([bytes], name || "forwarded", { type: type || bytes.type });
  return fileSubmission(await (kinds[source.type] ?? fileOf)(file, { ...source.fileInfo, ...origin }), to);
}
