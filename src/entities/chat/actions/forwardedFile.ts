import { fileOf as fileIn } from "#entities/chat/files/index";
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

/** Rooms have keys of their own, so the file is read here and sent anew. Nothing when it is not to be had. */
export async function forwardedFile(
  source: Forwardable,
  to: { roomId: string; senderId: string },
  origin: Origin,
): Promise<Submission | undefined> {
  const { name, type, url } = source.fileInfo!;
  const address = isMessage(source) ? await fileIn(source).load() : url; // or another application has shared it
  if (!address) return undefined;
  const bytes = await sharedUriToBlob(address, type);
  const file = new File([bytes], name || "forwarded", { type: type || bytes.type });
  return fileSubmission(await (kinds[source.type] ?? fileOf)(file, { ...source.fileInfo, ...origin }), to);
}
