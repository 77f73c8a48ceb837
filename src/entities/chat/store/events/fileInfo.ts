/** Reads the description of an attached file from a message's content, in every form that clients have written. */
import { ensureFileExtension, isVideoNote } from "#entities/chat/messages/index";
import type { FileInfo, FileSecrets } from "#entities/chat/types";
import { plainFileName } from "#shared/lib/text/fileName";

/** Longer waveforms are cut off. Recorders write far fewer values. */
const MAX_BARS = 1000;

type Fields = Record<string, unknown>;

const fields = (value: unknown): Fields | undefined =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Fields) : undefined;
const text = (value: unknown): string => (typeof value === "string" ? value : "");
const amount = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) && value > 0 ? value : undefined;

/** Undefined if the body is no JSON with a URL, but the name of the file. */
function jsonBody(body: unknown): Fields | undefined {
  try {
    const parsed = fields(JSON.parse(text(body)));
    return parsed?.url ? parsed : undefined;
  } catch {
    return undefined;
  }
}

function secretsOf(source: Fields | undefined): { secrets?: FileSecrets } {
  const secrets = fields(source?.secrets);
  if (!secrets) return {};
  const { block, keys, v, version } = secrets;
  if (typeof keys !== "string") return {};
  return { secrets: { block: amount(block) ?? 0, keys, v: amount(v) ?? amount(version) ?? 1 } };
}

const dimensionsOf = (info: Fields | undefined) => ({ w: amount(info?.w), h: amount(info?.h) });

function durationOf(info: Fields): { duration?: number } {
  const milliseconds = amount(info.duration);
  return milliseconds ? { duration: Math.round(milliseconds / 1000) } : {};
}

/** Values from 0 to 1; older clients write 0 to 1024, so the largest value of the list decides. */
function waveformOf(info: Fields): { waveform?: number[] } {
  const values = Array.isArray(info.waveform) ? info.waveform.slice(0, MAX_BARS).filter(Number.isFinite) : [];
  if (!values.length) return {};
  const scale = values.some((value) => value > 1) ? 1024 : 1;
  return { waveform: values.map((value) => value / scale) };
}

const plainType = (type: unknown): string => text(type).replace("encrypted/", "");

/** Clients that follow the Matrix specification put the URL of an encrypted file there. */
const encryptedFileUrl = (content: Fields): string => text(fields(content.file)?.url);

/** What all kinds of files have in common. `source` is the part of the content that describes the file. */
function describeFile(content: Fields, source: Fields, type: string, fallbackName: string): FileInfo {
  return {
    name: ensureFileExtension(text(content.body) || fallbackName, type),
    type: plainType(type),
    size: amount(source.size) ?? 0,
    url: text(source.url) || encryptedFileUrl(content) || text(content.url),
    ...secretsOf(source),
  };
}

export function parseFileInfo(content: Fields, msgtype: string | undefined): FileInfo | undefined {
  const file = readFile(content, msgtype);
  return file && { ...file, name: plainFileName(file.name) };
}

function readFile(content: Fields, msgtype: string | undefined): FileInfo | undefined {
  const info = fields(content.info);
  switch (msgtype) {
    case "m.image":
      if (!info) return undefined;
      return {
        ...describeFile(content, info, text(info.mimetype) || "image/jpeg", "image"),
        ...dimensionsOf(info),
        ...(text(info.caption) && { caption: text(info.caption) }),
        ...(info.captionAbove !== undefined && { captionAbove: info.captionAbove === true }),
      };
    case "m.audio":
      if (!info) return undefined;
      return {
        ...describeFile(content, info, text(info.mimetype) || "audio/mpeg", "Audio"),
        ...durationOf(info),
        ...waveformOf(info),
        isVoice: true,
      };
    case "m.video":
      return {
        ...describeFile(content, info ?? {}, text(info?.mimetype) || "video/mp4", "Video"),
        ...dimensionsOf(info),
        ...durationOf(info ?? {}),
        ...(isVideoNote(info) && { videoNote: true }),
        ...(text(info?.thumbnailUrl) && { thumbnailUrl: text(info?.thumbnailUrl) }),
      };
    case "m.file":
      return readAttachedFile(content, info);
    default:
      return undefined;
  }
}

/** A file of any type. The platform's clients describe it in JSON, others in the fields `info` and `file`. */
function readAttachedFile(content: Fields, info: Fields = {}): FileInfo | undefined {
  const described = fields(content.pbody) ?? jsonBody(content.body);
  if (described) {
    return {
      name: text(described.name) || "file",
      type: plainType(described.type),
      size: amount(described.size) ?? 0,
      url: text(described.url) || encryptedFileUrl(content) || text(content.url),
      ...dimensionsOf(described),
      ...durationOf(described),
      isVoice: false,
      ...secretsOf(described.secrets ? described : content),
    };
  }
  const url = encryptedFileUrl(content);
  if (!url) return undefined;
  const type = text(info.mimetype) || "application/octet-stream";
  return { ...describeFile(content, info, type, "file"), url, isVoice: false };
}
