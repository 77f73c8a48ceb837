import { Dexie, liveQuery } from "dexie";
import { afterEach, expect, it, vi } from "vitest";
import { sleep } from "#shared/lib/async/timeout";
import { markAppReady } from "#shared/lib/loading/appReady";
import { useToast } from "#shared/lib/page/toast";
import { ENCRYPTED_PLACEHOLDER } from "#entities/chat/types";
import { ChatDatabase, chatDatabaseName } from "#entities/chat/db/database";
import { ChatDbKit, closeChatDb, deleteChatDb, getChatDb, initChatDb, isChatDbReady, readUserAliases } from "./kit";
import { incoming, ME, ROOM } from "#entities/chat/db/testSetup";

const noCrypto = async () => null;
afterEach(closeChatDb);

async function textsOf(address: string): Promise<string[]> {
  const db = new ChatDatabase(address);
  const messages = await db.messages.toArray();
  db.close();
  return messages.map(({ content }) => content);
}

async function countLogEntries(address: string): Promise<number> {
  const notes = await new Dexie(`merelin-chat-begun-${address}`).open();
  const count = await notes.table("notes").count();
  notes.close();
  return count;
}

it("writes received events to their account's database, even if another account is opened at once", async () => {
  const first = initChatDb("PFirst", noCrypto);
  expect(initChatDb("PFirst", noCrypto)).toBe(first);
  first.eventWriter.enableBatching();
  await first.eventWriter.writeMessageBuffered(incoming({ content: "for the first" }));

  const second = initChatDb("PSecond", noCrypto);
  expect(getChatDb()).toBe(second);
  await first.eventWriter.writeMessageBuffered(incoming({ content: "too late" }));
  await expect.poll(() => textsOf("PFirst")).toEqual(["for the first"]);
  await expect.poll(() => first.messages.getMessages(ROOM).catch(String)).toContain("Database has been closed");
  expect(await textsOf("PSecond")).toEqual([]);
});

it("closes the database with the account, and deletes it when that signs out", async () => {
  await initChatDb("PFirst", noCrypto).users.setAlias("PPeer", "Friend");
  await closeChatDb();
  expect(isChatDbReady()).toBe(false);
  expect(getChatDb).toThrow("[local-db] ChatDatabase not initialized. Call initChatDb() after login.");
  expect((await readUserAliases("PFirst")).get("PPeer")?.alias).toBe("Friend");

  initChatDb("PFirst", noCrypto);
  await deleteChatDb();
  expect((await indexedDB.databases()).map(({ name }) => name)).not.toContain(chatDatabaseName("PFirst"));
});

it("decrypts waiting messages although the leader is a suspended tab", async () => {
  const asleep = Promise.withResolvers<void>();
  void navigator.locks.request(chatDatabaseName("PFourth"), () => asleep.promise).catch(() => {});
  const kit = initChatDb("PFourth", async () => ({ decryptEvent: async () => ({ body: "Hi" }) }) as never);
  const encryptedRaw = { event_id: "$late", content: {} };
  await kit.eventWriter.writeMessage(incoming({ eventId: "$late", content: ENCRYPTED_PLACEHOLDER, encryptedRaw }));
  kit.retryRoomDecryption(ROOM);
  await expect.poll(() => textsOf("PFourth")).toEqual(["Hi"]);
  asleep.resolve();
});

it("cleans up after earlier pages once the first room list is shown", async () => {
  const earlier = initChatDb("PThird", noCrypto);
  await earlier.eventWriter.ensureRoomExists(ROOM);
  const { localId } = await earlier.messages.createLocal({ roomId: ROOM, senderId: ME, content: "stranded" });
  await earlier.db.messages.update(localId!, { timestamp: 1 });
  await closeChatDb();

  const kit = initChatDb("PThird", noCrypto);
  markAppReady();
  await expect.poll(async () => (await kit.db.messages.get(localId!))?.status).toBe("failed");
});

it("sends a file once from a window that can't store files, only bytes", async () => {
  const { add } = IDBObjectStore.prototype;
  vi.spyOn(IDBObjectStore.prototype, "add").mockImplementation(function (this: IDBObjectStore, row: object) {
    if ("localBlob" in row && row.localBlob instanceof Blob) throw new DOMException("BlobURLs are not yet supported");
    return add.call(this, row);
  });
  const kit = initChatDb("PPrivate", noCrypto);
  await kit.eventWriter.ensureRoomExists(ROOM);
  const file = new File(["sealed"], "note.txt", { type: "text/plain" });
  const payload = { fileName: file.name, mimeType: file.type, msgtype: "m.file" } as const;
  await kit.send({ message: { roomId: ROOM, senderId: ME, content: file.name }, type: "send_file", payload, file });
  vi.restoreAllMocks();
  expect(await textsOf("PPrivate")).toEqual(["note.txt"]);
  const [{ localBlob }] = await kit.db.attachments.toArray();
  expect([localBlob.type, await localBlob.text()]).toEqual(["text/plain", "sealed"]);
});

it("offers a reload when the device has deleted the databases of the running page", async () => {
  const { db } = initChatDb("PSleeper", noCrypto);
  await db.messages.count();
  vi.spyOn(IDBFactory.prototype, "open").mockImplementation(() => {
    throw new DOMException("Connection to Indexed Database server lost. Refresh the page to try again", "UnknownError");
  });
  db.close({ disableAutoOpen: false }); // as if the browser had closed it
  await expect(db.messages.count()).rejects.toThrow();
  vi.restoreAllMocks();
  const { message, action, close } = useToast();
  expect([message.value, action.value?.label]).toEqual([expect.stringContaining("until you reload"), "Reload"]);
  close();
});

it("carries out once what a closed page has begun, in another page or at the next start", async () => {
  const write = (kit: ChatDbKit, content: string) =>
    kit.send({ message: { roomId: ROOM, senderId: ME, content }, type: "send_message", payload: { content } });
  const gone = new ChatDbKit("PFifth", noCrypto);
  await gone.eventWriter.ensureRoomExists(ROOM);
  vi.spyOn(gone.db, "changeMessages").mockReturnValue(new Promise(() => {}));
  void write(gone, "one");
  await expect.poll(() => countLogEntries("PFifth")).toBe(1);
  const log = await new Dexie("merelin-chat-begun-PFifth").open();
  const busy = log.transaction("rw", "notes", () => Dexie.waitFor(sleep(1500))); // as on a slow device
  const next = new ChatDbKit("PFifth", noCrypto);
  await write(next, "two"); // carried out after the earlier entries
  expect(await textsOf("PFifth")).toEqual(["one", "two"]);
  await busy;
  log.close();
  void write(gone, "three");
  await write(next, "four");
  await expect.poll(() => textsOf("PFifth")).toEqual(["one", "two", "four", "three"]);
  await next.dispose();
  const last = new ChatDbKit("PFifth", noCrypto);
  await write(last, "five");
  expect(await textsOf("PFifth")).toEqual(["one", "two", "four", "three", "five"]);
  await last.dispose();
});

it("shows changes that a page has stored just before it was closed", async () => {
  const gone = new ChatDbKit("PSixth", noCrypto);
  await gone.eventWriter.ensureRoomExists(ROOM);
  const next = new ChatDbKit("PSixth", noCrypto);
  const seen: number[] = [];
  const watching = liveQuery(() => next.db.messages.count()).subscribe((count) => void seen.push(count));
  await expect.poll(() => seen).toEqual([0]);
  const firing = vi.spyOn(Dexie.on.storagemutated, "fire").mockImplementation(() => {});
  const deleting = vi.spyOn(IDBObjectStore.prototype, "delete").mockImplementation(() => {
    throw new DOMException("The page is gone", "AbortError");
  });
  await gone.send({
    message: { roomId: ROOM, senderId: ME, content: "one" },
    type: "send_message",
    payload: { content: "one" },
  });
  firing.mockRestore();
  await expect.poll(() => seen.at(-1)).toBe(1);
  deleting.mockRestore();
  watching.unsubscribe();
  for (const kit of [gone, next]) await kit.dispose();
});

it("stores each of many messages once, even if another page replays their log entries", async () => {
  const first = new ChatDbKit("PSeventh", noCrypto);
  await first.eventWriter.ensureRoomExists(ROOM);
  const deleting = vi.spyOn(IDBObjectStore.prototype, "delete").mockImplementation(() => {
    throw new DOMException("The page is gone", "AbortError");
  });
  const texts = Array.from({ length: 120 }, (_, n) => `text ${n}`);
  const write = (content: string) =>
    first.send({ message: { roomId: ROOM, senderId: ME, content }, type: "send_message", payload: { content } });
  await Promise.all(texts.map(write));
  deleting.mockRestore();
  const second = new ChatDbKit("PSeventh", noCrypto);
  await expect.poll(() => countLogEntries("PSeventh")).toBe(0);
  expect(await textsOf("PSeventh")).toEqual(texts);
  for (const kit of [first, second]) await kit.dispose();
});
