/**
 * The contents of the events that the outbox sends. Only the texts of messages, edits and transfers are encrypted, not
 * captions, names of files, polls or any other field.
 */
import type { FileSecrets, ForwardedFrom } from "#entities/chat/types";
import type { Attachment, OperationPayloads } from "#entities/chat/db/index";

export type Content = Record<string, unknown>;

export const plainText = (body: string): Content => ({ msgtype: "m.text", body });

export const replyRelation = (eventId: string): Content => ({
  "m.relates_to": { "m.in_reply_to": { event_id: eventId } },
});

export const forwardMark = (from?: ForwardedFrom): Content =>
  from ? { forwarded_from: { sender_id: from.senderId, sender_name: from.senderName } } : {};

/** `encrypted` is the new text as encrypted content, or null in a room without encryption. */
export function editContent(eventId: string, text: string, encrypted: Content | null): Content {
  return {
    ...(encrypted ?? plainText(`* ${text}`)),
    "m.new_content": encrypted ?? plainText(text),
    "m.relates_to": { rel_type: "m.replace", event_id: eventId },
  };
}

/** Recipients recognise a transfer by the beginning of this text: keep the order of the fields. */
export function transferBody({ txId, amount, from, to, message }: OperationPayloads["send_transfer"]): string {
  return JSON.stringify({ _transfer: true, txId, amount, from, to, message });
}

/** Longer keys are sent only once in an event, which has a size limit. Keys get longer with the size of the group. */
const MAX_REPEATED_KEYS_LENGTH = 28_000;

export function fileContent(
  payload: OperationPayloads["send_file"],
  { size }: Attachment,
  url: string,
  secrets?: FileSecrets,
): Content {
  const { msgtype, fileName: name, mimeType: type, body, eventInfo, eventExtras, forwardedFrom } = payload;
  const hasLongKeys = !!secrets && secrets.keys.length > MAX_REPEATED_KEYS_LENGTH;
  const description =
    msgtype === "m.file" // recipients read the description from the body
      ? { body: JSON.stringify({ name, type, size, ...eventInfo, url, secrets }), ...(!hasLongKeys && { secrets }) }
      : { body, info: { ...eventInfo, secrets } };
  return { msgtype, url, ...eventExtras, ...description, ...forwardMark(forwardedFrom) };
}

export function pollContent(question: string, options: readonly string[]): Content {
  const text = (body: string) => ({ body, "org.matrix.msc1767.text": body });
  return {
    "org.matrix.msc3381.poll.start": {
      kind: "org.matrix.msc3381.poll.disclosed",
      max_selections: 1,
      question: text(question),
      answers: options.map((option, i) => ({ id: `opt-${i}`, ...text(option) })),
    },
    "org.matrix.msc1767.text": `Poll: ${question}`,
  };
}

export const voteContent = (pollEventId: string, optionId: string): Content => ({
  "m.relates_to": { rel_type: "m.reference", event_id: pollEventId },
  "org.matrix.msc3381.poll.response": { answers: [optionId] },
});

export const pollEndContent = (pollEventId: string): Content => ({
  "m.relates_to": { rel_type: "m.reference", event_id: pollEventId },
  "org.matrix.msc1767.text": "Poll ended",
});
