/** Files that leave as messages. `true` when one is stored: it stands in the conversation then, and the outbox uploads it. */
import { measurePicture } from "#entities/chat/files/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import {
  messageTypeFromMime,
  mimeTypeOf,
  normalizeMimeType,
  VIDEO_NOTE_KEY,
  VOICE_KEY,
} from "#entities/chat/messages/index";
import type { FileInfo, ForwardedFrom, MessageType } from "#entities/chat/types";
import { currentKit } from "./engine";

interface Origin {
  forwardedFrom?: ForwardedFrom;
}
export interface PictureOptions extends Origin, Pick<FileInfo, "w" | "h" | "caption" | "captionAbove"> {}
export interface NoteOptions extends Origin, Pick<FileInfo, "duration" | "waveform"> {}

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
export const sendFile = (roomId: string, file: File, options: Origin = {}, kit = currentKit()) =>
  store(kit, roomId, file, plainFile, options);

export const sendAudio = (roomId: string, file: File, options: NoteOptions = {}, kit = currentKit()) =>
  store(kit, roomId, file, voiceNote(options), options);

export const sendVideoCircle = (roomId: string, file: File, options: NoteOptions = {}, kit = currentKit()) =>
  store(kit, roomId, file, videoNote(options), options);

async function measureFile(file: File): Promise<{ w: number; h: number }> {
  const url = URL.createObjectURL(file);
  const size = await measurePicture(url);
  URL.revokeObjectURL(url);
  return size;
}

/** How a kind of file is described: to the views of this device, and to the others in its event. */
type Describe = (file: File) => {
  type: MessageType;
  content: string;
  details?: Partial<FileInfo>;
  msgtype: "m.file" | "m.image" | "m.audio" | "m.video";
  body?: string;
  eventInfo?: Record<string, unknown>;
  eventExtras?: Record<string, unknown>;
};

function picture({ w = 0, h = 0, caption, captionAbove }: PictureOptions): Describe {
  const details = { w, h, ...(caption && { caption }), ...(captionAbove !== undefined && { captionAbove }) };
  return ({ name, type, size }) => ({
    type: "image",
    content: caption || name,
    details,
    msgtype: "m.image",
    body: caption || "Image",
    eventInfo: { ...details, mimetype: type, size },
  });
}

function plainFile({ name, type }: File): ReturnType<Describe> {
  const kind = messageTypeFromMime(type);
  return { type: kind === "audio" ? "file" : kind, content: name, msgtype: "m.file" }; // only voice notes are "audio"
}

/** In seconds; a recorder may not know it. */
const knownDuration = (duration = 0) => (Number.isFinite(duration) && duration > 0 ? duration : undefined);
const milliseconds = (duration?: number) => duration && Math.round(duration * 1000);

function voiceNote({ duration: given, waveform }: NoteOptions): Describe {
  const duration = knownDuration(given);
  return ({ type, size }) => ({
    type: "audio",
    content: "Audio",
    details: { duration, waveform, isVoice: true },
    msgtype: "m.audio",
    body: "Audio",
    eventInfo: {
      mimetype: type,
      size,
      duration: milliseconds(duration),
      waveform: waveform?.map((level) => Math.round(level * 1024)),
    },
    eventExtras: { [VOICE_KEY]: {} },
  });
}

function videoNote({ duration: given }: NoteOptions): Describe {
  const duration = knownDuration(given);
  const details = { w: 480, h: 480, videoNote: true };
  return ({ type, size }) => ({
    type: "videoCircle",
    content: "Video message",
    details: { ...details, duration },
    msgtype: "m.video",
    body: "Video message",
    eventInfo: { ...details, mimetype: type, size, duration: milliseconds(duration), [VIDEO_NOTE_KEY]: true },
  });
}

/** Some systems name no type; the server needs one to make small versions of pictures. */
function withType(file: File): File {
  const type = normalizeMimeType(file.type || mimeTypeOf(file.name));
  return file.type === type ? file : new File([file], file.name, { type, lastModified: file.lastModified });
}

async function store(
  { address, syncEngine }: ChatDbKit,
  roomId: string,
  given: File,
  describe: Describe,
  { forwardedFrom }: Origin,
): Promise<boolean> {
  const file = withType(given);
  const { name, type: mimeType, size } = file;
  const { type, content, details, ...event } = describe(file);
  const localBlobUrl = URL.createObjectURL(file);
  const fileInfo = { name, type: mimeType, size, url: localBlobUrl, ...details };
  const message = { roomId, senderId: address, type, content, fileInfo, localBlobUrl, uploadProgress: 0 };
  const origin = forwardedFrom && { forwardedFrom };
  try {
    const payload = { fileName: name, mimeType, ...event, ...origin };
    await syncEngine.submit({ ...message, ...origin }, "send_file", payload, file);
    return true;
  } catch (error) {
    console.error("[actions] file not stored:", error);
    URL.revokeObjectURL(localBlobUrl);
    return false;
  }
}
