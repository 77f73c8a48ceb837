/** For tests: a new database with its repositories, and incoming messages. */
import { ENCRYPTED_PLACEHOLDER } from "#entities/chat/types";
import { ChatDatabase } from "./database";
import { EventWriter, type IncomingMessage } from "./eventWriter";
import { MessageRepository } from "./messageRepository";
import { RoomRepository } from "./roomRepository";

export const ROOM = "!room:test";
export const ME = "PMe";
export const PEER = "PPeer";

export function openTestDatabase(name: string = crypto.randomUUID()) {
  const db = new ChatDatabase(name);
  const messages = new MessageRepository(db);
  const rooms = new RoomRepository(db);
  return { db, messages, rooms, writer: new EventWriter(db, messages, rooms) };
}

let count = 0;

export function incoming(changes: Partial<IncomingMessage> = {}): IncomingMessage {
  const eventId = `$event${++count}`;
  const timestamp = Date.now() + count;
  return { eventId, roomId: ROOM, senderId: PEER, content: `text ${count}`, timestamp, type: "text", ...changes };
}

/** A message that arrives before its keys. */
export function undecrypted(changes: Partial<IncomingMessage> = {}): IncomingMessage {
  const message = incoming({ content: ENCRYPTED_PLACEHOLDER, ...changes });
  return { ...message, encryptedRaw: { event_id: message.eventId, content: { msgtype: "m.encrypted" } } };
}
