import { openChatStorage, type ChatStorage } from "./chatStorage";
import type { RawEvent } from "./types";

/**
 * An account's decrypted texts, so that each is decrypted once. Only a help: when the storage fails, reading finds nothing
 * and writing does nothing. Texts must not outlive their messages: whoever deletes those forgets the texts too.
 */
export class DecryptedTexts {
  constructor(private readonly storage: ChatStorage) {}

  static async open(address: string): Promise<DecryptedTexts> {
    return new DecryptedTexts(await openChatStorage(`events:${address}`));
  }

  async read(roomId: string, event: RawEvent): Promise<string | undefined> {
    return event.event_id ? await this.storage.get(entryKey(roomId, event)).catch(() => undefined) : undefined;
  }

  write(roomId: string, event: RawEvent, text: string): void {
    if (event.event_id) this.storage.set(entryKey(roomId, event), text).catch(() => {});
  }

  /** One message with its edits, or all of a room. */
  async forget(roomId: string, eventId?: string): Promise<void> {
    const parts = eventId ? [roomId, eventId, ""] : [roomId, ""];
    await this.storage.clear(parts.join(SEPARATOR)).catch(() => {});
  }

  close(): void {
    this.storage.close();
  }
}

const SEPARATOR = "\n";

/** An edit lies under the message that it changes. The event's own id ends the key: no content can name another's entry. */
function entryKey(roomId: string, event: RawEvent): string {
  const relation = event.content?.["m.relates_to"];
  const target = relation?.rel_type === "m.replace" ? String(relation.event_id) : event.event_id;
  return [roomId, target, event.event_id].join(SEPARATOR);
}
