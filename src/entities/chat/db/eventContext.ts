import type { ChatDatabase } from "./database";
import type { ExpiringMap } from "./expiringMap";
import type { MessageRepository } from "./messageRepository";
import type { PendingRelations } from "./pendingRelations";
import type { RoomRepository } from "./roomRepository";

/** The first argument of the functions that store events. `EventWriter` provides it. */
export interface EventContext {
  readonly db: ChatDatabase;
  readonly messages: MessageRepository;
  readonly rooms: RoomRepository;
  readonly pending: PendingRelations;
  /** The ids of recently redacted events, with the room of the redaction. */
  readonly redacted: ExpiringMap<string>;
}
