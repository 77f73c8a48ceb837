/** The new text of an edit event. */
interface EditContent {
  msgtype?: unknown;
  body?: unknown;
}

export interface EditSource<RawEvent> {
  raw: RawEvent;
  content: EditContent;
  newContent?: EditContent;
  decryptEvent: (raw: RawEvent) => Promise<{ body: string }>;
  /** Stands for a text that cannot be decrypted. */
  encryptedPlaceholder: string;
}

const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);

/** The text may still begin with "* ", the mark that edits carry for clients that do not know them. */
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
