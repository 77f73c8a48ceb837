import "fake-indexeddb/auto";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { LocalMessage } from "#entities/chat/types";
import { healCrossDeviceMessages } from "./crossDeviceRepair";
import { DecryptionWorker } from "./decryptionWorker";
import type { RawEvent } from "./writeEdits";
import { incoming, openTestDatabase, PEER, ROOM, undecrypted } from "./testSetup";

let { db, messages, writer } = openTestDatabase();
let bodies: Record<string, string> = {};
const decryptEvent = async ({ event_id }: RawEvent) => {
  if (!bodies[event_id!]) throw new Error("no keys");
  return { body: bodies[event_id!] };
};
const getDecrypter = async () => ({ decryptEvent });
let worker: DecryptionWorker;

beforeEach(() => {
  ({ db, messages, writer } = openTestDatabase());
  bodies = {};
  worker = new DecryptionWorker(db, getDecrypter, writer);
});

afterEach(() => {
  worker.dispose();
  vi.useRealTimers();
});

const stored = async (id: string) => (await messages.getByEventId(id)) as LocalMessage;
const jobs = () => db.decryptionQueue.toArray();
const tickNow = async () => {
  await worker.retryAllWaiting();
  await worker.tick();
};

it("stores texts that are decrypted later like those decrypted on arrival", async () => {
  const [text, transfer, claim] = [undecrypted(), undecrypted(), undecrypted()];
  await writer.writeMessages([text, transfer, claim]);
  const paid = { _transfer: true, txId: "ab".repeat(32), amount: 5, from: PEER, to: "PMe" };
  bodies[text.eventId] = "late";
  bodies[transfer.eventId] = JSON.stringify(paid);
  bodies[claim.eventId] = JSON.stringify({ ...paid, from: "PSomebody" });
  await tickNow();
  expect(await stored(text.eventId)).toMatchObject({ content: "late", decryptionStatus: "ok" });
  expect(await stored(transfer.eventId)).toMatchObject({ type: "transfer", content: "Sent 5 NUVOT" });
  expect(await stored(claim.eventId)).toMatchObject({ type: "text" });
  expect(await jobs()).toEqual([]);
});

it("decrypts deferred messages only once their room is retried", async () => {
  const [deferred, other] = [{ ...undecrypted(), isDecryptionDeferred: true }, undecrypted()];
  await writer.writeMessages([deferred, other]);
  bodies = { [deferred.eventId]: "one", [other.eventId]: "two" };
  await worker.recoverLatestStuckMessages();
  await tickNow();
  const texts = async () => (await messages.getMessages(ROOM)).map(({ content }) => content);
  expect(await texts()).toEqual(["[encrypted]", "two"]);
  await worker.retryForRoom(ROOM);
  await tickNow();
  expect(await texts()).toEqual(["one", "two"]);
});

it("keeps the text of an edit when the original is decrypted later, and the original until its edit is decrypted", async () => {
  const message = undecrypted();
  await writer.writeMessage(message);
  const edit = { targetEventId: message.eventId, senderAddress: PEER };
  await writer.writeEdit(ROOM, { ...edit, newContent: "edited", editTs: 10 });
  bodies[message.eventId] = "first";
  await tickNow();
  expect((await stored(message.eventId)).content).toBe("edited");

  const relation = { rel_type: "m.replace", event_id: message.eventId };
  const raw = { event_id: "$edit", sender: PEER, origin_server_ts: 20, content: { "m.relates_to": relation } };
  await writer.writeEdit(ROOM, { ...edit, newContent: "[encrypted]", editTs: 20, encryptedRaw: raw });
  await tickNow();
  expect((await stored(message.eventId)).content).toBe("edited");
  bodies.$edit = "* edited again";
  await tickNow();
  expect((await stored(message.eventId)).content).toBe("edited again");
  expect(await jobs()).toEqual([]);
});

it("keeps an edit that was decrypted before its message was stored", async () => {
  const message = incoming();
  const content = { "m.relates_to": { rel_type: "m.replace", event_id: message.eventId } };
  const encryptedRaw = { event_id: "$early", sender: PEER, content };
  const edit = { targetEventId: message.eventId, senderAddress: PEER, newContent: "[encrypted]", encryptedRaw };
  await writer.writeEdit(ROOM, edit);
  bodies.$early = "* better";
  await tickNow();
  expect(await jobs()).toEqual([]);
  await writer.writeMessages([message]);
  expect((await stored(message.eventId)).content).toBe("better");
});

it("does not restore deleted messages", async () => {
  const message = undecrypted();
  await writer.writeMessage(message);
  await writer.writeRedaction({ redactedEventId: message.eventId, roomId: ROOM });
  bodies[message.eventId] = "secret";
  await worker.enqueue(message.eventId, ROOM, JSON.stringify(message.encryptedRaw));
  await tickNow();
  expect(await stored(message.eventId)).toMatchObject({ softDeleted: true, content: "" });
  expect((await db.rooms.get(ROOM))?.lastMessagePreview).toBe("🚫 Message deleted");
});

it("gives up after eight failures, and retries when the room's keys arrive", async () => {
  const message = undecrypted();
  await writer.writeMessage(message);
  const delays: number[] = [];
  for (let i = 0; i < 8; i++) {
    await tickNow();
    delays.push(Math.floor(((await jobs())[0].nextAttemptAt - Date.now()) / 1000));
  }
  expect(await jobs()).toMatchObject([{ status: "dead", attempts: 8, nextAttemptAt: 0, lastError: "no keys" }]);
  const shortest = [2, 5, 10, 30, 120, 600, 3600];
  shortest.forEach((seconds, i) => {
    expect(delays[i]).toBeGreaterThanOrEqual(seconds - 1);
    expect(delays[i]).toBeLessThanOrEqual(seconds * 1.2);
  });
  expect((await stored(message.eventId)).decryptionStatus).toBe("failed");
  expect((await db.rooms.get(ROOM))?.lastMessageDecryptionStatus).toBe("failed");
  await writer.writeMessage(incoming({ eventId: "$later", senderId: PEER }));
  await writer.writeRedaction({ redactedEventId: "$later", roomId: ROOM, withoutTraceBy: PEER });
  expect((await db.rooms.get(ROOM))?.lastMessageDecryptionStatus).toBe("failed");

  bodies[message.eventId] = "at last";
  await worker.retryForRoom(ROOM);
  await worker.tick();
  expect((await stored(message.eventId)).content).toBe("at last");
});

it("runs new jobs after its start, and none after it was disposed", async () => {
  const message = undecrypted();
  bodies[message.eventId] = "found";
  await db.decryptionQueue.add({ ...job("$old"), status: "processing" });
  worker.start();
  await writer.writeMessage(message);
  await worker.retryForRoom(ROOM);
  await expect.poll(async () => (await stored(message.eventId)).content).toBe("found");
  worker.dispose();
  const later = undecrypted();
  await writer.writeMessage(later);
  await tickNow();
  expect((await stored(later.eventId)).decryptionStatus).toBe("pending");
});

it("runs a job that is due after a long time", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  const message = undecrypted();
  bodies[message.eventId] = "late";
  await writer.writeMessage(message);
  await db.decryptionQueue.toCollection().modify({ nextAttemptAt: Date.now() + 600_000 });
  worker.start();
  const afterHalfAMinute = async () => {
    vi.advanceTimersByTime(30_000);
    return (await stored(message.eventId)).content;
  };
  await expect.poll(afterHalfAMinute, { interval: 10 }).toBe("late");
});

it("runs a job that becomes due while it looks for due jobs", async () => {
  const [first, second] = [undecrypted(), undecrypted()];
  Object.assign(bodies, { [first.eventId]: "first", [second.eventId]: "second" });
  await writer.writeMessages([first, second]);
  const now = Date.now();
  await db.decryptionQueue
    .toCollection()
    .modify((row) => void (row.nextAttemptAt = row.eventId === first.eventId ? now : now + 450));
  const slow = worker as unknown as { claim(): Promise<unknown> };
  const claim = slow.claim.bind(worker);
  slow.claim = async () => {
    const claimed = await claim();
    await new Promise((resolve) => setTimeout(resolve, 300));
    return claimed;
  };
  worker.start();
  await expect.poll(async () => (await stored(second.eventId)).content).toBe("second");
});

it("continues after a full disk, also at its start", async () => {
  const message = undecrypted();
  bodies[message.eventId] = "readable";
  await writer.writeMessage(message);
  vi.spyOn(console, "error").mockImplementation(() => {});
  const full = new Error("no room on the disk");
  vi.spyOn(db.decryptionQueue, "where").mockImplementationOnce(() => {
    throw full;
  });
  vi.spyOn(db, "changeMessages").mockRejectedValueOnce(full);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  worker.start();
  const afterASecond = async () => {
    vi.advanceTimersByTime(1000);
    return (await stored(message.eventId)).content;
  };
  await expect.poll(afterASecond, { interval: 10 }).toBe("readable");
});

it("retries jobs that could not be read when the disk was full", async () => {
  const message = undecrypted();
  await writer.writeMessage(message);
  vi.spyOn(console, "error").mockImplementation(() => {});
  const writing = vi.spyOn(IDBObjectStore.prototype, "put");
  const fillDisk = () =>
    writing.mockImplementation(() => {
      throw new DOMException("no room on the disk", "QuotaExceededError");
    });
  worker = new DecryptionWorker(db, async () => (bodies[message.eventId] ? { decryptEvent } : void fillDisk()), writer);
  await worker.retryForRoom(ROOM);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  worker.start();
  await expect.poll(() => writing.mock.results.at(-1)?.type, { interval: 10 }).toBe("throw");
  writing.mockRestore();
  bodies[message.eventId] = "readable";
  const afterASecond = async () => {
    vi.advanceTimersByTime(1000);
    return (await stored(message.eventId)).content;
  };
  await expect.poll(afterASecond, { interval: 10, timeout: 5000 }).toBe("readable");
});

const job = (eventId: string) => ({
  eventId,
  roomId: ROOM,
  encryptedBody: "{}",
  status: "queued" as const,
  attempts: 0,
  nextAttemptAt: 0,
  createdAt: 0,
});

it("repairs messages that earlier versions stored without their event, and does not repeat this once all are repaired", async () => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  const [readable, unreadable, gone] = [incoming(), incoming(), incoming()];
  await writer.writeMessages([readable, unreadable, gone]);
  await db.messages.toCollection().modify({ content: "[encrypted]", decryptionStatus: "pending" });
  bodies[readable.eventId] = "healed";
  let reachable = [readable.eventId, unreadable.eventId];
  const fetchEvent = vi.fn(async (_: string, id: string) => (reachable.includes(id) ? { event_id: id } : undefined));
  const heal = () => healCrossDeviceMessages({ db, writer, getDecrypter, fetchEvent });

  await heal();
  expect((await stored(readable.eventId)).content).toBe("healed");
  expect(await jobs()).toMatchObject([{ eventId: unreadable.eventId }]);
  reachable = [gone.eventId];
  await heal();
  await heal();
  expect(fetchEvent).toHaveBeenCalledTimes(4);
});
