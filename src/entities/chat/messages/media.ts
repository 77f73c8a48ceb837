import type { MessageType } from "#entities/chat/types";

/** Flag in a video's `info`: a round video note. */
export const VIDEO_NOTE_KEY = "org.matrix.msc3245.video_note";
/** Its presence in a message's content or `info` marks a voice message. */
export const VOICE_KEY = "org.matrix.msc3245.voice";

type Fields = Record<string, unknown> | null | undefined;

export function isVideoNote(info: Fields): boolean {
  return info?.videoNote === true || info?.[VIDEO_NOTE_KEY] === true;
}

export function isVoiceMessage(msgtype: string | undefined, content: Fields, info: Fields): boolean {
  if (msgtype === "m.audio") return true;
  const hasWaveform = Array.isArray(info?.waveform) && info.waveform.length > 0;
  return hasWaveform || [content, info].some((fields) => !!fields && VOICE_KEY in fields);
}

export const MIME_EXTENSIONS: Readonly<Record<string, string>> = {
  "image/jpeg": "jpg",
  "image/jpg": "jpg",
  "image/png": "png",
  "image/webp": "webp",
  "image/gif": "gif",
  "image/heic": "heic",
  "image/heif": "heif",
  "image/avif": "avif",
  "image/bmp": "bmp",
  "image/tiff": "tiff",
  "video/mp4": "mp4",
  "video/quicktime": "mov",
  "video/webm": "webm",
  "video/3gpp": "3gp",
  "audio/mpeg": "mp3",
  "audio/mp3": "mp3",
  "audio/mp4": "m4a",
  "audio/ogg": "ogg",
  "audio/wav": "wav",
  "audio/webm": "webm",
  "audio/aac": "aac",
};

export function normalizeMimeType(type?: string | null): string {
  return type?.includes("/") ? type : "application/octet-stream";
}

export function messageTypeFromMime(type?: string | null): MessageType {
  const [kind, form] = normalizeMimeType(type).split("/", 2);
  if (form.includes("svg")) return "file"; // it can contain scripts, so it is never shown
  return kind === "image" || kind === "video" || kind === "audio" ? kind : "file";
}

/** The name, with an extension for its type added when it has none ("bin" for an unknown type). */
export function ensureFileExtension(name: string, mimeType?: string | null): string {
  if (/\.[a-z][a-z0-9]{1,4}$/i.test(name)) return name;
  const type = (mimeType ?? "")
    .split(";", 1)[0]
    .trim()
    .toLowerCase()
    .replace(/^encrypted\//, "");
  return `${name}.${Object.hasOwn(MIME_EXTENSIONS, type) ? MIME_EXTENSIONS[type] : "bin"}`;
}

const DOCUMENT_TYPES: Readonly<Record<string, string>> = {
  pdf: "application/pdf",
  doc: "application/msword",
  docx: "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  xls: "application/vnd.ms-excel",
  xlsx: "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  ppt: "application/vnd.ms-powerpoint",
  pptx: "application/vnd.openxmlformats-officedocument.presentationml.presentation",
  zip: "application/zip",
  rar: "application/x-rar-compressed",
  txt: "text/plain",
  csv: "text/csv",
  jpeg: "image/jpeg",
};

/** The MIME type for the extension of a file name. */
export function mimeTypeOf(fileName: string): string {
  const extension = fileName.slice(fileName.lastIndexOf(".") + 1).toLowerCase();
  if (Object.hasOwn(DOCUMENT_TYPES, extension)) return DOCUMENT_TYPES[extension];
  const [type] = Object.entries(MIME_EXTENSIONS).find(([, known]) => known === extension) ?? [];
  return type ?? "application/octet-stream";
}
