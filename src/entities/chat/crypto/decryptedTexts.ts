import { openChatStorage, type ChatStorage } from "./chatStorage";
import type { RawEvent } from "./types";

/**
 * A cache of an account's decrypted texts. Errors of the storage are ignored, as the texts can be decrypted again.
 * Code that deletes a message must call `forget`, or its text would remain on the device.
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

  /** Deletes the texts of a message and its edits, or of the whole room. */
  async forget(roomId: string, eventId?: string): Promise<void> {
    const parts = eventId ? [roomId, eventId, ""] : [roomId, ""];
    await this.storage.clear(parts.join(SEPARATOR)).catch(() => {});
  }

  close(): void {
    this.storage.close();
  }
}

const SEPARATOR = "\n";

/**
 * The key of an edit begins with that of its message, so that both are deleted together. It ends with the event's own
 * id, so that no event can claim the entry of another.
 */
function entryKey(roomId: string, event: RawEvent): string {
  const relation = event.content?.["m.relates_to"];
  const target = relation?.rel_type === "m.replace" ? String(relation.event_id) : event.event_id;
  return [roomId, target, event.event_id].join(SEPARATOR);
}
