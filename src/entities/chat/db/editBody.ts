/** Reads the text of edit events. */
interface EditContent {
  msgtype?: unknown;
  body?: unknown;
}

export interface EditSource<RawEvent> {
  raw: RawEvent;
  content: EditContent;
  newContent?: EditContent;
  decryptEvent: (raw: RawEvent) => Promise<{ body: string }>;
  /** Returned when the text can't be decrypted. */
  encryptedPlaceholder: string;
}

const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);

/** The result may begin with "* ", which marks edits in clients that don't support them. */
export async function resolveEditBody<RawEvent>(source: EditSource<RawEvent>): Promise<string> {
  const { raw, content, newContent, decryptEvent, encryptedPlaceholder } = source;
  if (newContent?.msgtype !== "m.encrypted" && content.msgtype !== "m.encrypted") {
    return textOf(newContent?.body) ?? textOf(content.body) ?? "";
  }
  try {
    return (await decryptEvent(raw)).body;
  } catch {
    return encryptedPlaceholder;
  }
}

export const withoutEditMark = (text: string): string => text.replace(/^\* /, "");
