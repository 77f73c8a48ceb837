import { messageTypeFromMime, VIDEO_NOTE_KEY, VOICE_KEY } from "#entities/chat/messages/index";
import type { FileInfo, ForwardedFrom, MessageType } from "#entities/chat/types";

export interface Origin {
  forwardedFrom?: ForwardedFrom;
  /** Shared by files that are sent together, so that they arrive in their order. */
  batchId?: string;
}
export interface PictureOptions extends Origin, Pick<FileInfo, "w" | "h" | "caption" | "captionAbove"> {}
export interface NoteOptions extends Origin, Pick<FileInfo, "duration" | "waveform"> {}

/** Describes a file: `type`, `content` and `details` are for this device's views, the other fields for the event. */
export type Describe = (file: File) => {
  type: MessageType;
  content: string;
  details?: Partial<FileInfo>;
  msgtype: "m.file" | "m.image" | "m.audio" | "m.video";
  body?: string;
  eventInfo?: Record<string, unknown>;
  eventExtras?: Record<string, unknown>;
};

export function picture({ w = 0, h = 0, caption, captionAbove }: PictureOptions, title?: string): Describe {
  const details = { w, h, ...(caption && { caption }), ...(captionAbove !== undefined && { captionAbove }) };
  return ({ name, type, size }) => ({
    type: "image",
    content: caption || title || name,
    details,
    msgtype: "m.image",
    body: caption || title || "Image",
    eventInfo: { ...details, mimetype: type, size },
  });
}

/** In seconds. Undefined where a recorder gives no valid duration. */
const knownDuration = (duration = 0) => (Number.isFinite(duration) && duration > 0 ? duration : undefined);
const milliseconds = (duration?: number) => duration && Math.round(duration * 1000);

/** Pictures and videos have a width and height, so that the conversation can reserve space for them. */
export function plainFile({ w, h, duration: given }: Pick<FileInfo, "w" | "h" | "duration">): Describe {
  const duration = knownDuration(given);
  return ({ name, type }) => {
    const kind = messageTypeFromMime(type);
    return {
      type: kind === "audio" ? "file" : kind, // only voice notes are "audio"
      content: name,
      details: { w, h, duration },
      msgtype: "m.file",
      eventInfo: { w, h, duration: milliseconds(duration) },
    };
  };
}

export function voiceNote({ duration: given, waveform }: NoteOptions): Describe {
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

export function videoNote({ duration: given }: NoteOptions): Describe {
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
