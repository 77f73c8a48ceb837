/** For tests: a new outbox for each test, with a real client and home server. */
import { newCredentials, server, until } from "#entities/chat/matrix/testServer";
import type { MatrixEvent } from "matrix-js-sdk";
import { afterAll, afterEach, beforeAll, beforeEach } from "vitest";
import type { RoomCrypto } from "./chooseCrypto";

const { ChatDatabase, MessageRepository, RoomRepository } = await import("#entities/chat/db/index");
const { getMatrixClientService, resetMatrixClientService } = await import("#entities/chat/matrix/index");
const { Outbox } = await import("./index");

/** The encryption of a room. `hasKeys` tells whether all members' keys are known. */
export const crypto: RoomCrypto & { hasKeys: boolean } = {
  hasKeys: true,
  prepare: async () => {},
  canBeEncrypt: () => crypto.hasKeys,
  requiresEncryption: () => true,
  encryptEvent: async (text) => ({ msgtype: "m.encrypted", body: btoa(text), block: 1 }),
  encryptFile: async (file) => ({ file: new Blob(["sealed", file]), secrets: { block: 1, keys: "k", v: 2 } }),
};

/** What the client has received from the server in both rooms, oldest first, without state events. */
export const receivedEvents: MatrixEvent[] = [];
/** A new room for each test. */
export let roomId: string;
export let otherRoomId: string;

export let db: InstanceType<typeof ChatDatabase>;
export let messages: InstanceType<typeof MessageRepository>;
export let outbox: InstanceType<typeof Outbox>;
let accounts = 0;

type GetRoomCrypto = ConstructorParameters<typeof Outbox>[3];

/** Starts an outbox with the same database, as a reload does. */
export const startOutbox = (getCrypto: GetRoomCrypto = () => crypto) =>
  (outbox = new Outbox(db, messages, new RoomRepository(db), getCrypto));

/** Writes a text as the composer does: the outbox sends it. */
export const write = (content: string, room = roomId) =>
  outbox.submit({ roomId: room, senderId: "me", content }, "send_message", { content });

/** Writes a text, and resolves to its event id once it is sent. */
export async function sendText(content: string): Promise<string> {
  const { clientId } = await write(content);
  await until(async () => (await messages.getByClientId(clientId))?.eventId);
  return (await messages.getByClientId(clientId))!.eventId!;
}

/** The texts that all members of the room see, in the server's order. */
export const textsIn = (room = roomId) =>
  receivedEvents
    .filter((event) => event.getRoomId() === room && event.getType() === "m.room.message" && !event.isRedacted())
    .map((event) => atob(event.getContent().body));

/** Whether nothing waits to be sent. */
export const isIdle = async () => (await db.pendingOps.count()) === 0;

export const credentials = newCredentials();

beforeAll(async () => {
  const service = getMatrixClientService();
  service.setCredentials(credentials);
  const isWatched = (id?: string) => id === roomId || id === otherRoomId;
  service.setHandlers({
    onTimeline(event) {
      if (!event.isState() && isWatched(event.getRoomId())) receivedEvents.push(event);
    },
  });
  await service.init();
  otherRoomId = (await service.createRoom({ name: "other" })).room_id;
  await until(() => service.isChatsReady() && service.getRoom(otherRoomId));
});
afterAll(async () => {
  resetMatrixClientService();
  await server.close();
});

beforeEach(async () => {
  const service = getMatrixClientService();
  roomId = (await service.createRoom({ name: "new" })).room_id; // the previous room may still get events of the previous test
  await until(() => service.getRoom(roomId));
  receivedEvents.length = 0;
  crypto.hasKeys = true;
  db = new ChatDatabase(`sender-${++accounts}`);
  messages = new MessageRepository(db);
  await new RoomRepository(db).bulkSyncRooms([{ id: roomId }, { id: otherRoomId }]);
  startOutbox();
});
afterEach(() => {
  outbox.dispose();
  server.controls.clearFaults();
});
