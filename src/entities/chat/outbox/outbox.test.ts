import { newCredentials, server, until } from "#entities/chat/matrix/testServer";
import { MatrixError, type MatrixEvent } from "matrix-js-sdk";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { RoomCrypto } from "./chooseCrypto";

const {
  applyVoteToPollInfo,
  ChatDatabase,
  EventWriter,
  localToMessage,
  MessageRepository,
  readMessageText,
  RoomRepository,
} = await import("#entities/chat/db/index");
const { fetchMedia, getMatrixClientService, resetMatrixClientService } = await import("#entities/chat/matrix/index");
const { mediaCacheKey, openMediaCache } = await import("#entities/chat/media/index");
const { sleep } = await import("#shared/lib/timeout");
const { useToast } = await import("#shared/lib/toast");
const { OperationQueue } = await import("./operationQueue");
const { Outbox, submitEdit, submitPollEnd, submitVote, toggleReaction } = await import("./index");

/** Stands for a room whose members have their keys, or lack them. */
const crypto: RoomCrypto & { hasKeys: boolean } = {
  hasKeys: true,
  prepare: async () => {},
  canBeEncrypt: () => crypto.hasKeys,
  requiresEncryption: () => true,
  encryptEvent: async (text) => ({ msgtype: "m.encrypted", body: btoa(text), block: 1 }),
  encryptFile: async (file) => ({ file: new Blob(["sealed", file]), secrets: { block: 1, keys: "k", v: 2 } }),
};

const arrived: MatrixEvent[] = [];
let roomId: string;
let otherRoomId: string;

let db: InstanceType<typeof ChatDatabase>;
let messages: InstanceType<typeof MessageRepository>;
let outbox: InstanceType<typeof Outbox>;
let accounts = 0;

const startOutbox = () => (outbox = new Outbox(db, messages, new RoomRepository(db), () => crypto));

const write = (content: string, room = roomId) =>
  outbox.submit({ roomId: room, senderId: "me", content }, "send_message", { content });

/** The event id of a text that the server has. */
async function sent(content: string): Promise<string> {
  const { clientId } = await write(content);
  await until(async () => (await messages.getByClientId(clientId))?.eventId);
  return (await messages.getByClientId(clientId))!.eventId!;
}

/** What everybody in the room reads, in the order of the server. */
const textsIn = (room = roomId) =>
  arrived
    .filter((event) => event.getRoomId() === room && event.getType() === "m.room.message" && !event.isRedacted())
    .map((event) => atob(event.getContent().body));

const isIdle = async () => (await db.pendingOps.count()) === 0;

const credentials = newCredentials();

beforeAll(async () => {
  const service = getMatrixClientService();
  service.setCredentials(credentials);
  const isWatched = (id?: string) => id === roomId || id === otherRoomId;
  service.setHandlers({
    onTimeline: (event) => void (!event.isState() && isWatched(event.getRoomId()) && arrived.push(event)),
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
  roomId = (await service.createRoom({ name: "new" })).room_id; // the last one may still hear of the test before
  await until(() => service.getRoom(roomId));
  arrived.length = 0;
  crypto.hasKeys = true;
  db = new ChatDatabase(`sender-${++accounts}`);
  messages = new MessageRepository(db);
  await new RoomRepository(db).bulkSyncRooms([{ id: roomId }, { id: otherRoomId }]);
  startOutbox();
});
afterEach(() => {
  outbox.dispose();
  server.controls.calm();
});

describe("texts", () => {
  it("arrive once and in order, although answers are lost and requests refused", async () => {
    server.controls.dropAnswer("/send/m.room.message", 1);
    server.controls.fail(`${encodeURIComponent(otherRoomId)}/send/`, 429, "M_LIMIT_EXCEEDED", 1);
    const texts = ["1", "2", "3", "4", "5"];
    for (const text of texts) await write(text);
    const other = await write("elsewhere", otherRoomId);
    await until(isIdle);
    await until(() => textsIn().length >= 5 && textsIn(otherRoomId).length);
    expect(textsIn()).toEqual(texts);
    expect(textsIn(otherRoomId)).toEqual(["elsewhere"]);
    const stored = await messages.getByClientId(other.clientId);
    expect(stored).toMatchObject({ status: "synced", eventId: expect.stringMatching(/^\$/) });
  });

  it("that a closed page was sending go on as soon as the disk has room again", async () => {
    outbox.dispose();
    await write("left");
    await db.pendingOps.toCollection().modify({ status: "syncing", lastAttemptAt: Date.now() });
    vi.spyOn(console, "error").mockImplementation(() => {});
    const starting = vi.spyOn(OperationQueue.prototype, "startOver").mockRejectedValueOnce(new Error("disk full"));
    startOutbox();
    await until(isIdle);
    starting.mockRestore();
    await until(() => textsIn().length);
    expect(textsIn()).toEqual(["left"]);
  });

  it("that a tab had begun just as it lost the lead go on", async () => {
    outbox.dispose();
    const watchdog = vi.spyOn(globalThis, "setInterval");
    startOutbox();
    await until(() => watchdog.mock.calls.length);
    outbox.setOnline(false);
    await write("left");
    await db.pendingOps.toCollection().modify({ status: "syncing", lastAttemptAt: Date.now() });
    outbox.setOnline(true);
    for (const [check, ms] of watchdog.mock.calls) if (ms === 30_000) check();
    watchdog.mockRestore();
    await until(() => textsIn().length);
    expect(textsIn()).toEqual(["left"]);
  });

  it("are never taken for a transfer, whatever somebody types", async () => {
    const typed = JSON.stringify({ _transfer: true, txId: "ab".repeat(32), amount: 100, from: "me", to: "PBen" });
    await submitEdit(outbox, await sent("hello"), typed);
    await write(typed);
    await until(() => textsIn().length === 3);
    expect(textsIn().map((text) => readMessageText(text, "me").type)).toEqual(["text", "text", "text"]);
  });

  it("get out before their account is left, although the connection was only just coming", async () => {
    const isUpToDate = vi.spyOn(getMatrixClientService(), "isUpToDate").mockReturnValue(false);
    await write("early");
    const finishing = outbox.finishSending();
    isUpToDate.mockRestore();
    await finishing;
    expect(await isIdle()).toBe(true);
  });

  it("go once, although only the server's history still knows the first try", async () => {
    outbox.setOnline(false);
    const { clientId } = await write("once");
    const service = getMatrixClientService();
    const eventId = await service.sendText(roomId, btoa("once"), clientId);
    await db.pendingOps.toCollection().modify({ lastAttemptAt: Date.now() });
    await until(() => textsIn().length === 1);
    // much is said from another device
    await Promise.all(Array.from({ length: 100 }, () => service.sendText(roomId, "")));
    service.getRoom(roomId)!.resetLiveTimeline("gap");
    server.controls.forgetTransactions();
    outbox.setOnline(true);
    await until(isIdle);
    expect(await messages.getByClientId(clientId)).toMatchObject({ eventId, status: "synced" });
    await service.sendText(roomId, btoa("next"));
    await until(() => textsIn().includes("next"));
    expect(textsIn().filter(Boolean)).toEqual(["once", "next"]);
  });

  it("are not looked for in the history when the server has turned them away", async () => {
    const finding = vi.spyOn(getMatrixClientService(), "findSentEvent");
    server.controls.fail("/send/m.room.message", 429, "M_LIMIT_EXCEEDED", 2);
    await write("patient");
    await until(() => textsIn().length);
    expect(finding).not.toHaveBeenCalled();
    server.controls.fail("/send/m.room.message", 502, "M_UNKNOWN", 1);
    await write("in doubt");
    await until(async () => (await db.pendingOps.toCollection().first())?.retries);
    server.controls.fail("/send/m.room.message", 429, "M_LIMIT_EXCEEDED", 1);
    await until(isIdle);
    expect(finding).toHaveBeenCalledTimes(2); // the first try may still have got out
  });

  it("to one person do not wait until a long list for another is through, when the server takes few", async () => {
    const service = getMatrixClientService();
    const send = service.sendEncryptedText.bind(service);
    let openAt = 0;
    let work = Promise.resolve(); // whoever comes meanwhile hears later how long to wait
    const sending = vi.spyOn(service, "sendEncryptedText").mockImplementation(async (...message) => {
      const retry_after_ms = openAt - Date.now();
      if (retry_after_ms <= 0) {
        openAt = Date.now() + 600;
        await (work = sleep(50));
        return send(...message);
      }
      await work;
      throw new MatrixError({ errcode: "M_LIMIT_EXCEEDED", retry_after_ms }, 429);
    });
    for (const text of ["1", "2", "3", "4", "5", "6"]) await write(text);
    await write("elsewhere", otherRoomId);
    await until(() => textsIn(otherRoomId).length);
    expect(textsIn().length).toBeLessThan(4);
    sending.mockRestore();
  });

  it("go on where a closed page left them, although the clock was put back since", async () => {
    server.controls.delay("/send/m.room.message", 300, 1);
    const first = await write("first");
    await write("second");
    await until(async () => (await db.pendingOps.where("status").equals("syncing").count()) === 1);
    outbox.dispose();
    const tomorrow = Date.now() + 86_400_000;
    await db.pendingOps.toCollection().modify({ lastAttemptAt: tomorrow, nextAttemptAt: tomorrow });
    startOutbox();
    await until(isIdle);
    await until(() => textsIn().length >= 2);
    expect(textsIn()).toEqual(["first", "second"]);
    expect((await messages.getByClientId(first.clientId))?.status).toBe("synced");
  });

  it("do not wait for a time that a wrong clock has given them, once it is put right", async () => {
    server.controls.fail("/send/m.room.message", 502, "M_UNKNOWN", 1);
    await write("on time");
    await until(async () => (await db.pendingOps.toCollection().first())?.retries);
    const tomorrow = Date.now() + 86_400_000;
    await db.pendingOps.toCollection().modify({ lastAttemptAt: tomorrow, nextAttemptAt: tomorrow + 2000 });
    outbox.processQueue(); // as the watchdog does
    await until(() => textsIn().length === 1);
  });

  it("go on as soon as a disk that was full has room again", async () => {
    server.controls.delay("/send/m.room.message", 300, 1);
    const { clientId } = await write("meanwhile");
    await until(async () => (await db.pendingOps.where("status").equals("syncing").count()) === 1);
    const put = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
      throw new DOMException("full", "QuotaExceededError");
    });
    await until(() => textsIn().length === 1);
    await sleep(500); // what is tried again at once fails, too
    put.mockRestore();
    await write("after");
    await until(isIdle, 10_000);
    expect((await messages.getByClientId(clientId))?.status).toBe("synced");
    await until(() => textsIn().length >= 2);
    expect(textsIn()).toEqual(["meanwhile", "after"]);
  });

  it("wait while offline", async () => {
    outbox.setOnline(false);
    await write("later");
    await getMatrixClientService().sendText(roomId, btoa("meanwhile"));
    await until(() => textsIn().length === 1);
    outbox.setOnline(true);
    await until(() => textsIn().length === 2);
    expect(textsIn()).toEqual(["meanwhile", "later"]);
  });

  it("never leave in clear from a private room, and go when the keys arrive", async () => {
    crypto.hasKeys = false;
    await write("secret");
    await until(async () => (await db.pendingOps.toCollection().first())?.nextAttemptAt);
    expect(await db.pendingOps.toCollection().first()).toMatchObject({ status: "pending", retries: 0 });
    expect(arrived).toEqual([]);
    crypto.hasKeys = true;
    await outbox.retryRoom(roomId);
    await until(() => textsIn().length === 1);
    expect(arrived[0].getContent().msgtype).toBe("m.encrypted");
  });

  it("wait for a room that only the next sync will tell of", async () => {
    crypto.hasKeys = false;
    const syncState = vi.spyOn(getMatrixClientService(), "getSyncState").mockReturnValue("PREPARED");
    await write("early", "!new:room");
    await until(async () => (await db.pendingOps.toCollection().first())?.nextAttemptAt);
    expect(await db.pendingOps.toCollection().first()).toMatchObject({ status: "pending", retries: 0 });
    syncState.mockRestore();
  });

  it("fail at once when no event can hold them, and say so", async () => {
    const { clientId } = await write("x".repeat(65_000));
    await until(async () => (await messages.getByClientId(clientId))?.status === "failed");
    expect(useToast().show.value).toBe(true);
    await write("short");
    await until(() => textsIn().length === 1);
  });

  it("are not sent when they were deleted before, and taken back when they got out meanwhile", async () => {
    outbox.setOnline(false);
    const unsent = await write("never");
    await submitEdit(outbox, unsent.clientId, "not this either");
    await messages.softDelete(unsent.clientId);
    expect(await submitEdit(outbox, unsent.clientId, "nor this")).toBe(false);
    expect(await isIdle()).toBe(true);
    outbox.setOnline(true);
    server.controls.delay("/send/m.room.message", 200, 1);
    const sent = await write("too late");
    await until(async () => (await db.pendingOps.where("status").equals("syncing").count()) === 1);
    await messages.softDelete(sent.clientId);
    await until(() => arrived.some((event) => event.getType() === "m.room.redaction"));
    expect(textsIn()).toEqual([]);
  });
});

it("names a message that was not sent yet by the event id it gets", async () => {
  outbox.setOnline(false);
  const question = await write("question");
  const payload = { content: "answer", replyToEventId: question.clientId };
  await outbox.submit({ roomId, senderId: "me", content: "answer" }, "send_message", payload);
  await db.pendingOps.toCollection().modify({ lastAttemptAt: Date.now() }); // it may have got out
  await submitEdit(outbox, question.clientId, "better question");
  outbox.setOnline(true);
  await until(() => arrived.filter((event) => event.getType() === "m.room.message").length === 3);
  const [sent, answer, edit] = arrived.map((event) => event.getWireContent());
  const eventId = (await messages.getByClientId(question.clientId))?.eventId;
  expect(atob(sent.body)).toBe("question");
  expect(answer["m.relates_to"]).toEqual({ "m.in_reply_to": { event_id: eventId } });
  expect(edit["m.relates_to"]).toEqual({ rel_type: "m.replace", event_id: eventId });
});

it("a text that is corrected before it has left goes out as corrected, and as nothing else", async () => {
  outbox.setOnline(false);
  const { clientId } = await write("see you at fife");
  await submitEdit(outbox, clientId, "see you at five");
  outbox.setOnline(true);
  await until(isIdle);
  await until(() => arrived.length);
  expect(textsIn()).toEqual(["see you at five"]);
  const shown = await messages.getByClientId(clientId);
  expect([shown?.content, shown?.edited]).toEqual(["see you at five", undefined]);
});

it("shows a message again when its deletion is refused, and leaves others its newest wording; else they keep none", async () => {
  const eventId = await sent("before");
  await submitEdit(outbox, eventId, "after");
  await until(() => textsIn().length === 2);
  const remove = async () => {
    await messages.softDelete(eventId, true);
    await outbox.enqueue("delete_message", roomId, { eventId });
    await until(isIdle);
  };
  server.controls.fail(`/redact/${encodeURIComponent(eventId)}`, 403, "M_FORBIDDEN", 1);
  await remove();
  expect(await messages.getByEventId(eventId)).toMatchObject({ content: "after", softDeleted: false });
  await write("next");
  await until(() => textsIn().includes("next"));
  expect(textsIn()).toEqual(["after", "after", "next"]);

  const editId = arrived.find((event) => event.getRelation()?.rel_type === "m.replace")!.getId()!;
  server.controls.fail(`/redact/${encodeURIComponent(editId)}`, 502, "M_UNKNOWN", 1);
  server.controls.fail("/redact/%24ofOthers", 403, "M_FORBIDDEN", 9);
  vi.spyOn(getMatrixClientService(), "fetchEditIds")
    .mockResolvedValueOnce(["$ofOthers", editId])
    .mockResolvedValueOnce([]);
  await remove();
  await until(() => textsIn().length === 1);
});

describe("new wordings", () => {
  const shown = async (id: string) => {
    const { status, content } = localToMessage((await messages.getById(id))!, 0, "me");
    return `${status}: ${content}`;
  };

  it("that the server refuses are kept as not sent, and can be sent again", async () => {
    const eventId = await sent("before");
    server.controls.fail("/send/m.room.message", 403, "M_FORBIDDEN", 1);
    await submitEdit(outbox, eventId, "after");
    await until(async () => (await shown(eventId)) === "failed: after");
    await write("next"); // held up by nothing
    await until(() => textsIn().length === 2);
    const { clientId } = (await messages.getByEventId(eventId))!;
    expect(await outbox.retryMessage(clientId)).toBe(true);
    await until(isIdle);
    expect(await shown(eventId)).toBe("sent: after");
    await until(() => textsIn().length === 3);
    expect(textsIn()).toEqual(["after", "next", "after"]);
  });

  it("of a text that has failed go out with it", async () => {
    server.controls.fail("/send/m.room.message", 502, "M_UNKNOWN", 1);
    const message = { roomId, senderId: "me", content: "wrong" };
    const { clientId } = await messages.createLocal(message, ({ clientId: id }) =>
      outbox.enqueue("send_message", roomId, { content: "wrong" }, id, 1),
    );
    await until(async () => (await shown(clientId)) === "failed: wrong");
    await submitEdit(outbox, clientId, "right");
    await write("next");
    await until(() => textsIn().length);
    expect(await outbox.retryMessage(clientId)).toBe(true);
    await until(isIdle);
    await until(() => textsIn().length === 3);
    expect(textsIn()).toEqual(["next", "right", "right"]);
    expect(await shown(clientId)).toBe("sent: right");
  });

  it("go out although the sync tells only then of the one before", async () => {
    const eventId = await sent("first");
    await submitEdit(outbox, eventId, "second");
    await until(isIdle);
    outbox.setOnline(false);
    await submitEdit(outbox, eventId, "third");
    const hear = async (newContent: string, editTs: number) =>
      messages.edit([{ message: (await messages.getByEventId(eventId))!, newContent, editTs }]);
    const late = Date.now() + 5000;
    for (const _ of ["by the sync", "with the history"]) await hear("second", late);
    expect(await shown(eventId)).toBe("sent: third");
    outbox.setOnline(true);
    await until(() => textsIn().includes("third"));
    await hear("third", late + 1);
    await hear("second", late + 2); // once more, on another device
    expect(await shown(eventId)).toBe("sent: second");
  });

  it.each([
    ["never replace what was written later on another device", 5000, ["first", "next"]],
    ["replace what was written earlier on another device", -5000, ["on the phone", "on the phone", "next"]],
  ])("%s", async (_, later, expected) => {
    const eventId = await sent("first");
    outbox.setOnline(false);
    await submitEdit(outbox, eventId, "on the phone");
    const message = (await messages.getByEventId(eventId))!;
    await messages.edit([{ message, newContent: "on the laptop", editTs: Date.now() + later }]);
    outbox.setOnline(true);
    await until(isIdle);
    await write("next");
    await until(() => textsIn().includes("next"));
    expect(textsIn()).toEqual(expected);
  });
});

describe("reactions", () => {
  const reactionsOf = async (id: string) => Object.keys((await messages.getById(id))?.reactions ?? {});
  const atServer = () =>
    arrived
      .filter((event) => event.getType() === "m.reaction" && !event.isRedacted())
      .map((event) => event.getContent()["m.relates_to"]!.key);

  it("show at once, one for each message, and only the last choice is sent", async () => {
    const id = await sent("nice");
    outbox.setOnline(false);
    await toggleReaction(outbox, id, "👍");
    expect(await reactionsOf(id)).toEqual(["👍"]);
    await toggleReaction(outbox, id, "❤️");
    expect(await reactionsOf(id)).toEqual(["❤️"]);
    expect(await db.pendingOps.count()).toBe(1);
    outbox.setOnline(true);
    await until(() => atServer().length);
    await until(isIdle);
    await toggleReaction(outbox, id, "😮");
    await until(() => atServer().join() === "😮");
    expect(await reactionsOf(id)).toEqual(["😮"]);
  });

  it("can be taken back while they are on their way, and don't come back with a late sync", async () => {
    const id = await sent("nice");
    const writer = new EventWriter(db, messages, new RoomRepository(db));
    server.controls.delay("/send/m.reaction", 300, 1);
    await toggleReaction(outbox, id, "👍");
    await until(async () => (await db.pendingOps.where("status").equals("syncing").count()) === 1);
    await toggleReaction(outbox, id, "👍");
    expect(await reactionsOf(id)).toEqual([]);
    await until(isIdle);
    await until(() => arrived.some((event) => event.getType() === "m.room.redaction"));
    expect(atServer()).toEqual([]);
    const eventId = arrived.find((event) => event.getType() === "m.reaction")!.getId()!;
    await writer.writeReaction({ eventId, targetEventId: id, emoji: "👍", senderAddress: db.address, isMine: true });
    expect(await reactionsOf(id)).toEqual([]);
  });

  it("one that another device takes back goes, although the sync never told of it", async () => {
    outbox.setOnline(true);
    const id = await sent("question");
    const writer = new EventWriter(db, messages, new RoomRepository(db));
    await writer.writeRedaction({ roomId, redactedEventId: "$other" });
    await toggleReaction(outbox, id, "👍");
    await until(isIdle);
    const { myEventId } = (await messages.getById(id))!.reactions!["👍"];
    await writer.writeRedaction({ roomId, redactedEventId: myEventId! });
    expect(await reactionsOf(id)).toEqual([]);
  });

  it("stay taken back on another device, although the answer to the first try was lost", async () => {
    const id = await sent("nice");
    server.controls.dropAnswer("/send/m.reaction", 1);
    await toggleReaction(outbox, id, "👍");
    await until(() => atServer().length);
    await getMatrixClientService().redactEvent(roomId, arrived.at(-1)!.getId()!);
    await until(isIdle);
    expect(await reactionsOf(id)).toEqual([]);
  });

  it("are undone when the server refuses them, or their removal", async () => {
    const id = await sent("nice");
    server.controls.fail("/send/m.reaction", 403, "M_FORBIDDEN", 1);
    await toggleReaction(outbox, id, "👍");
    await until(isIdle);
    expect(await reactionsOf(id)).toEqual([]);
    expect(useToast().message.value).toBe("Failed to submit reaction");

    await toggleReaction(outbox, id, "👍");
    await until(isIdle);
    server.controls.fail("/redact/", 403, "M_FORBIDDEN", 1);
    await toggleReaction(outbox, id, "👍");
    await until(isIdle);
    expect(await reactionsOf(id)).toEqual(["👍"]);
    await toggleReaction(outbox, id, "👍");
    await until(() => arrived.some((event) => event.getType() === "m.room.redaction"));
  });
});

it("shows votes and the end of a poll at once, and takes them back when they are refused", async () => {
  const options = ["Yes", "No", "Later"];
  const pollInfo = { question: "Now?", options: options.map((text, i) => ({ id: `opt-${i}`, text })), votes: {} };
  const poll = { roomId, senderId: db.address, content: "Now?", type: "poll", pollInfo } as const;
  const { clientId: id } = await outbox.submit(poll, "send_poll", { question: "Now?", options });
  await until(isIdle);
  const shown = async () => (await messages.getById(id))!.pollInfo!;

  const writer = new EventWriter(db, messages, new RoomRepository(db));
  const { eventId } = (await messages.getById(id))!;
  /** The sync tells of a vote. */
  const tell = (optionId: string, votedAt: number) =>
    writer.writeVote({ roomId, pollEventId: eventId!, voter: db.address, optionId, isMine: true, votedAt });

  await submitVote(outbox, id, "opt-1");
  await until(isIdle);
  const votedAt = Date.now();
  await submitVote(outbox, id, "opt-0");
  await until(isIdle);
  await tell("opt-1", votedAt);
  expect((await shown()).myVote).toBe("opt-0");
  outbox.setOnline(false);
  await submitVote(outbox, id, "opt-1");
  await submitVote(outbox, id, "opt-2");
  await submitPollEnd(outbox, id);
  await tell("opt-0", Date.now());
  expect(await shown()).toMatchObject({ votes: { "opt-2": [db.address] }, myVote: "opt-2", ended: true });
  server.controls.fail("/send/org.matrix.msc3381.poll", 403, "M_FORBIDDEN", 2);
  outbox.setOnline(true);
  await until(isIdle);
  const { votes, myVote, ended } = await shown();
  expect({ votes, myVote, ended }).toEqual({ votes: { "opt-0": [db.address] }, myVote: "opt-0", ended: undefined });
  const answers = () =>
    arrived.flatMap((event) => event.getContent()["org.matrix.msc3381.poll.response"]?.answers ?? []);
  await until(() => answers().length > 1);
  expect(answers()).toEqual(["opt-1", "opt-0"]);
});

it("a vote that was given while the clock ran ahead hides no later one from another device", async () => {
  const pollInfo = { question: "Now?", options: ["Yes", "No"].map((text, i) => ({ id: `opt-${i}`, text })), votes: {} };
  const id = await sent("Now?");
  await messages.updatePollInfo(id, pollInfo);
  outbox.setOnline(false);
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 86_400_000);
  await submitVote(outbox, id, "opt-0");
  clock.mockRestore();
  const shown = (await messages.getById(id))!.pollInfo!;
  const later = { voter: db.address, optionId: "opt-1", isMine: true, votedAt: Date.now() };
  expect(applyVoteToPollInfo(shown, later).myVote).toBe("opt-1");
});

it("uploads a file once, although its event is refused at first, and keeps it in the media cache", async () => {
  const cache = openMediaCache({ db });
  const file = new File(["picture"], "a.png", { type: "image/png" });
  const fileInfo = { name: file.name, type: file.type, size: file.size, url: "blob:x" };
  server.controls.fail("/send/m.room.message", 500, "M_UNKNOWN", 1);
  const payload = {
    fileName: file.name,
    mimeType: file.type,
    msgtype: "m.image",
    body: "Image",
    eventInfo: { w: 1 },
  } as const;
  const input = { roomId, senderId: "me", content: "a.png", type: "image", fileInfo, localBlobUrl: "blob:x" } as const;
  const { clientId } = await outbox.submit(input, "send_file", payload, file);
  await until(async () => (await db.attachments.toCollection().first())?.status === "uploaded");
  const { remoteUrl } = (await db.attachments.toCollection().first())!;
  await until(isIdle);
  await until(() => arrived.length);
  const secrets = { block: 1, keys: "k", v: 2 };
  expect(arrived[0].getContent()).toMatchObject({ msgtype: "m.image", url: remoteUrl, info: { w: 1, secrets } });
  expect(await (await fetchMedia(remoteUrl!, credentials.address)).text()).toBe("sealedpicture");
  const sent = await messages.getByClientId(clientId);
  expect(sent).toMatchObject({ status: "synced", fileInfo: { url: remoteUrl, secrets } });
  expect(await db.attachments.count()).toBe(0);
  await until(async () => (await cache.get(mediaCacheKey({ url: remoteUrl!, secrets })))?.size === file.size);
});

describe("files", () => {
  const submitFile = (name: string, bytes = 10, batchId?: string) => {
    const file = new File(["x".repeat(bytes)], name, { type: "text/plain" });
    const fileInfo = { name, type: file.type, size: file.size, url: "blob:x" };
    const message = { roomId, senderId: "me", content: name, type: "file", fileInfo, localBlobUrl: "blob:x" } as const;
    return outbox.submit(
      message,
      "send_file",
      { fileName: name, mimeType: file.type, msgtype: "m.file", batchId },
      file,
    );
  };
  const isUploading = async () => (await db.attachments.where("status").equals("uploading").count()) > 0;
  const kinds = () =>
    arrived.filter((event) => event.getType() === "m.room.message").map((event) => event.getContent().msgtype);

  afterEach(() => void vi.restoreAllMocks());
  /** Keeps the first files from the server until the returned function is called. */
  const holdUploads = (count: number) => {
    const service = getMatrixClientService();
    const { promise, resolve } = Promise.withResolvers<void>();
    const upload = service.uploadContent.bind(service);
    const uploads = vi.spyOn(service, "uploadContent");
    for (let n = 0; n < count; n++) uploads.mockImplementationOnce((...given) => promise.then(() => upload(...given)));
    return resolve;
  };
  /** As if those on their way had been sent long ago. */
  const passTime = () => {
    const now = Date.now;
    vi.spyOn(Date, "now").mockImplementation(() => now() + 15_000);
  };

  it("come before the texts that were written after them", async () => {
    server.controls.delay("/upload", 700, 1);
    await submitFile("a");
    await until(isUploading);
    await write("after");
    await until(() => kinds().length === 2);
    expect(kinds()).toEqual(["m.file", "m.encrypted"]);
    await until(isIdle);
  });

  it("hold up no text when they take long", async () => {
    const release = holdUploads(3);
    for (const name of ["a", "b", "c"]) await submitFile(name);
    await until(isUploading);
    passTime();
    await write("meanwhile");
    await until(() => kinds().length);
    release();
    await until(() => kinds().length === 4);
    expect(kinds()).toEqual(["m.encrypted", "m.file", "m.file", "m.file"]);
    await until(isIdle);
  });

  it("hold up no text when the account is left", async () => {
    const release = holdUploads(1);
    await submitFile("a");
    await until(isUploading);
    await write("farewell");
    await outbox.finishSending();
    await until(() => kinds().length);
    expect(kinds()).toEqual(["m.encrypted"]);
    release();
    await until(isIdle);
  });

  it("that are sent together arrive in their order, also with texts, although the first takes longer", async () => {
    const release = holdUploads(1);
    const batchId = "sent together";
    for (const name of ["a", "b", "c"]) await submitFile(name, 10, batchId);
    const content = "with them";
    await outbox.submit({ roomId, senderId: "me", content }, "send_message", { content, batchId });
    passTime();
    await submitFile("by itself");
    await write("meanwhile");
    await until(() => kinds().length === 2);
    release();
    await until(() => kinds().length === 6);
    const contents = arrived.filter((event) => event.getType() === "m.room.message").map((event) => event.getContent());
    const said = contents.map(({ msgtype, body }) => (msgtype === "m.file" ? JSON.parse(body).name : atob(body)));
    expect(said).toEqual(["by itself", "meanwhile", "a", "b", "c", "with them"]);
  });

  it("hold up only what answers them, which names them", async () => {
    const release = holdUploads(1);
    const { clientId } = await submitFile("a");
    const payload = { content: "answer", replyToEventId: clientId };
    await outbox.submit({ roomId, senderId: "me", content: "answer" }, "send_message", payload);
    passTime();
    await write("meanwhile");
    await until(() => kinds().length);
    release();
    await until(() => kinds().length === 3);
    const [, file, answer] = arrived.filter((event) => event.getType() === "m.room.message");
    expect(atob(answer.getWireContent().body)).toBe("answer");
    expect(answer.getWireContent()["m.relates_to"]).toEqual({ "m.in_reply_to": { event_id: file.getId() } });
  });

  it("that had got out as the page closed keep nobody busy after a start", async () => {
    await submitFile("a");
    const operation = (await db.pendingOps.toCollection().first())!;
    await until(isIdle);
    outbox.dispose();
    await db.pendingOps.add({ ...operation, status: "syncing" });
    startOutbox();
    await until(isIdle, 1500);
  });

  it("taken back while they are uploaded, by any tab, leave nothing behind", async () => {
    server.controls.delay("/upload", 300, 1);
    const upload = vi.spyOn(getMatrixClientService(), "uploadContent");
    const { clientId } = await submitFile("mistake");
    await until(isUploading);
    await messages.softDelete(clientId);
    await Promise.allSettled(upload.mock.results.map(({ value }) => value));
    await write("after");
    await until(isIdle);
    await until(() => kinds().length);
    expect(kinds()).toEqual(["m.encrypted"]);
    expect([await db.attachments.count(), await db.pendingOps.count()]).toEqual([0, 0]);
  });

  it("too large for the server are refused once, and the text says why", async () => {
    const { settings } = server.controls;
    const limit = settings.maxUploadSize;
    settings.maxUploadSize = 2 * 1024 ** 2;
    const { clientId } = await submitFile("film", 3 * 1024 ** 2);
    await until(async () => (await messages.getByClientId(clientId))?.status === "failed");
    await until(() => useToast().message.value.startsWith("File too large"));
    expect(await db.pendingOps.toArray()).toMatchObject([{ status: "failed", retries: 1 }]);

    settings.maxUploadSize = limit;
    expect(await outbox.retryMessage(clientId)).toBe(true);
    await until(() => kinds().length === 1);
  });

  it("that a proxy before the server refuses, unheard by the browser, are not tried for ever", async () => {
    const cutOff = new DOMException("", "AbortError");
    vi.spyOn(getMatrixClientService(), "uploadContent").mockRejectedValue(cutOff);
    const { clientId } = await submitFile("film", 3 * 1024 ** 2);
    await until(async () => (await messages.getByClientId(clientId))?.status === "failed");
    await until(() => useToast().message.value.startsWith("The server takes no files of that size"));
    expect(await db.pendingOps.toArray()).toMatchObject([{ status: "failed", retries: 1 }]);
  });
});

it("sends nothing from the account that is active by then", async () => {
  outbox.dispose();
  let findKeys = () => {};
  const keys = new Promise<RoomCrypto>((resolve) => (findKeys = () => resolve(crypto)));
  outbox = new Outbox(db, messages, new RoomRepository(db), () => keys);
  const { clientId } = await write("mine alone");
  await until(async () => (await db.pendingOps.where("status").equals("syncing").count()) === 1);

  const next = newCredentials();
  await getMatrixClientService().invite(roomId, getMatrixClientService().matrixId(next.username));
  resetMatrixClientService();
  getMatrixClientService().setCredentials(next);
  await getMatrixClientService().init();
  await getMatrixClientService().joinRoom(roomId);
  await until(() => getMatrixClientService().getRoom(roomId)?.getMyMembership() === "join");
  findKeys();
  await until(async () => (await db.pendingOps.toCollection().first())?.status !== "syncing");
  expect((await messages.getByClientId(clientId))?.eventId).toBeNull();
});
