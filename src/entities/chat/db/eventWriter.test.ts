import "fake-indexeddb/auto";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { ENCRYPTED_PLACEHOLDER, type LocalMessage, type LocalRoom } from "#entities/chat/types";
import { localToMessage } from "./displayMessage";
import { EventWriter } from "./eventWriter";
import { storeLinkPreview } from "./linkPreviews";
import { incoming, ME, openTestDatabase, PEER, ROOM, undecrypted } from "./testSetup";

let { db, messages, rooms, writer } = openTestDatabase();
beforeEach(() => void ({ db, messages, rooms, writer } = openTestDatabase()));

const room = async () => (await rooms.getRoom(ROOM)) as LocalRoom;
const stored = async (id: string) => (await messages.getByEventId(id)) as LocalMessage;
const texts = async () => (await messages.getMessages(ROOM)).map(({ content }) => content);
const submit = (content: string) =>
  messages.createLocal({ roomId: ROOM, senderId: ME, content }, ({ clientId }) =>
    db.pendingOps.add({
      type: "send_message",
      payload: { content },
      roomId: ROOM,
      clientId,
      status: "pending",
      retries: 0,
      maxRetries: 5,
      createdAt: 0,
      nextAttemptAt: 0,
    }),
  );

describe("an own message and its event from the server", () => {
  const confirm = (clientId: string) => messages.confirmSent(clientId, "$own");
  const echo = (clientId?: string) =>
    writer.writeMessage(incoming({ eventId: "$own", senderId: ME, content: "hi", clientId }));
  const history = (clientId?: string) =>
    writer.writeMessages([incoming({ eventId: "$own", senderId: ME, content: "hi", clientId })]);

  it.each<[string, ((clientId: string) => Promise<unknown>)[]]>([
    ["response only", [confirm]],
    ["response, then sync", [confirm, echo]],
    ["sync, then response", [echo, confirm]],
    ["sync without its transaction id, then response", [() => echo(), confirm]],
    ["history without transaction id, then with it", [() => history(), history]],
    ["no response, marked as failed, then found in the history", [(id) => messages.markFailed(id), history, echo]],
  ])("become one: %s", async (_, steps) => {
    await writer.ensureRoomExists(ROOM);
    const { clientId, localId } = await submit("hi");
    for (const step of steps) await step(clientId);

    expect(await messages.getMessages(ROOM)).toMatchObject([
      { localId, clientId, eventId: "$own", status: "synced", content: "hi" },
    ]);
    expect(await room()).toMatchObject({ lastMessageEventId: "$own", lastMessageLocalStatus: "synced" });
    expect(await db.pendingOps.count()).toBe(0);
  });

  it("does not replace a newer message as the room's last one", async () => {
    await writer.ensureRoomExists(ROOM);
    const { clientId } = await submit("hi");
    await writer.writeMessage(incoming({ eventId: "$newer", timestamp: Date.now() + 10_000 }));
    await confirm(clientId);
    await writer.writeRedaction({ redactedEventId: "$own", roomId: ROOM });
    expect(await room()).toMatchObject({ lastMessageEventId: "$newer", lastMessageLocalStatus: "synced" });
    expect((await room()).lastMessagePreview).toMatch(/^text/);
  });

  it("keeps changes of the event that was stored separately", async () => {
    const { clientId } = await submit("hi");
    await echo();
    const reaction = { eventId: "$r", targetEventId: "$own", emoji: "👍", senderAddress: PEER, isMine: false };
    await writer.writeReaction(reaction);
    await writer.writeEdit(ROOM, { targetEventId: "$own", senderAddress: ME, newContent: "hello", editTs: 5 });
    await confirm(clientId);
    expect(await stored("$own")).toMatchObject({ clientId, content: "hello", reactions: { "👍": { count: 1 } } });
  });

  it.each<[string, () => Promise<unknown>]>([
    ["sync", echo],
    ["response", async () => {}],
  ])("takes its time from the %s if the device's clock was days ahead", async (_, arrive) => {
    await writer.ensureRoomExists(ROOM);
    const { clientId, localId } = await submit("hi");
    await db.messages.update(localId!, { timestamp: Date.now() + 3 * 86_400_000 });
    await arrive();
    await writer.writeMessage(incoming({ content: "newer", timestamp: Date.now() + 10_000 }));
    await confirm(clientId);
    expect(await texts()).toEqual(["hi", "newer"]);
    expect((await room()).lastMessagePreview).toBe("newer");
  });

  it("is deleted once if it was sent twice, by the database that has sent it", async () => {
    const sentTwice = (clientId: string) =>
      writer.writeMessages(["$1", "$2"].map((eventId) => incoming({ eventId, senderId: ME, clientId })));
    await sentTwice("written elsewhere");
    expect(await db.pendingOps.count()).toBe(0);
    await db.messages.clear();
    await sentTwice((await submit("hi")).clientId);
    expect(await db.pendingOps.toArray()).toMatchObject([{ type: "delete_message", payload: { eventId: "$2" } }]);
  });

  it("is not sent if it was deleted before, and redacted if the server has it nevertheless", async () => {
    await writer.ensureRoomExists(ROOM);
    await writer.writeMessage(incoming({ content: "before" }));
    const { clientId } = await submit("oops");
    await writer.writeRedaction({ redactedEventId: clientId, roomId: ROOM });
    expect(await db.pendingOps.count()).toBe(0);
    expect(await texts()).toEqual(["before"]);
    expect((await room()).lastMessagePreview).toBe("before");

    await confirm(clientId);
    expect(await db.pendingOps.toArray()).toMatchObject([{ type: "delete_message", payload: { eventId: "$own" } }]);
  });

  it("is emptied in quotes after its deletion, also in a reply that was written before it was sent", async () => {
    const { clientId } = await submit("secret");
    const replyTo = { id: clientId, senderId: ME, content: "secret", type: "text" } as const;
    const answer = await messages.createLocal({ roomId: ROOM, senderId: ME, content: "answer", replyTo });
    await confirm(clientId);
    const late = await messages.createLocal({ roomId: ROOM, senderId: ME, content: "begun before", replyTo });
    expect(late.replyTo?.id).toBe("$own");
    await writer.writeRedaction({ redactedEventId: "$own", roomId: ROOM });
    const emptied = { id: "$own", content: "", deleted: true };
    expect((await messages.getByClientId(answer.clientId))?.replyTo).toMatchObject(emptied);
  });

  it("is quoted as deleted only if the server has it", async () => {
    const { clientId } = await submit("secret");
    const replyTo = { id: clientId, senderId: ME, content: "secret", type: "text" } as const;
    const answer = await messages.createLocal({ roomId: ROOM, senderId: ME, content: "answer", replyTo });
    await writer.delete(ROOM, clientId);
    const late = await messages.createLocal({ roomId: ROOM, senderId: ME, content: "begun before", replyTo });
    const quotes = async () =>
      (await messages.getMessages(ROOM, 9))
        .filter((row) => [answer.clientId, late.clientId].includes(row.clientId))
        .map((row) => localToMessage(row).replyTo);
    expect(await quotes()).toEqual([undefined, undefined]);
    await confirm(clientId);
    const emptied = expect.objectContaining({ id: "$own", content: "", deleted: true });
    expect(await quotes()).toEqual([emptied, emptied]);
  });

  it("is not stored if its operation can't be stored", async () => {
    const failing = messages.createLocal({ roomId: ROOM, senderId: ME, content: "hi" }, () =>
      Promise.reject(new Error("storage full")),
    );
    await expect(failing).rejects.toThrow("storage full");
    expect(await db.messages.count()).toBe(0);
  });

  it("without an operation is marked as sent or failed at the next start", async () => {
    await writer.ensureRoomExists(ROOM);
    const old = Date.now() - 1e6;
    const rows = await Promise.all(["waits", "lost", "sent"].map(submit));
    await db.messages.toCollection().modify({ timestamp: old, uploadProgress: 50 });
    await db.messages.update(rows[2].localId!, { eventId: "$sent" });
    await db.pendingOps.where("clientId").noneOf([rows[0].clientId]).delete();
    expect(await messages.recoverStuckMedia()).toBe(2);
    const statuses = (await db.messages.toArray()).map(({ content, status }) => [content, status]);
    expect(Object.fromEntries(statuses)).toEqual({ waits: "pending", lost: "failed", sent: "synced" });
  });
});

it("sorts a reply behind its question when the clocks differ slightly", async () => {
  await writer.writeMessage(incoming({ content: "question", timestamp: Date.now() + 2000 }));
  await submit("answer");
  await submit("more");
  expect(await texts()).toEqual(["question", "answer", "more"]);
});

it("gives own messages the server's times, and keeps unsent ones behind them", async () => {
  await writer.ensureRoomExists(ROOM);
  const written = await Promise.all(["one", "two", "three"].map(submit));
  const now = Date.now();
  await writer.writeMessage(incoming({ content: "meanwhile", timestamp: now + 10_000 }));
  expect(await texts()).toEqual(["one", "two", "three", "meanwhile"]);

  const echo = (n: number, timestamp: number) =>
    incoming({ eventId: `$own${n}`, senderId: ME, clientId: written[n].clientId, timestamp });
  await messages.confirmSent(written[0].clientId, "$own0");
  await messages.confirmSent(written[1].clientId, "$own1");
  await writer.writeMessage(echo(0, now + 20_000));
  expect(await texts()).toEqual(["meanwhile", "one", "two", "three"]);
  expect((await room()).lastMessagePreview).toBe("three");

  await writer.writeMessages([echo(1, now + 30_000), echo(2, now + 40_000)]);
  expect(await texts()).toEqual(["meanwhile", "one", "two", "three"]);
  expect(await room()).toMatchObject({ lastMessageEventId: "$own2", lastMessageTimestamp: now + 40_000 });
});

describe("changes of a message", () => {
  const message = incoming({ eventId: "$m", content: "first", senderId: PEER });
  const edit =
    (newContent: string, editTs: number, senderAddress = PEER) =>
    () =>
      writer.writeEdit(ROOM, { targetEventId: "$m", senderAddress, newContent, editTs });
  const write = () => writer.writeMessage(message);
  const redact = () => writer.writeRedaction({ redactedEventId: "$m", roomId: ROOM });
  const react =
    (emoji: string, eventId = "$r") =>
    () =>
      writer.writeReaction({ eventId, targetEventId: "$m", emoji, senderAddress: ME, isMine: true });

  it.each<[string, (() => Promise<unknown>)[], Partial<LocalMessage>, string]>([
    ["edits in the wrong order", [write, edit("third", 30), edit("second", 20)], { content: "third" }, "third"],
    ["edits before the message", [edit("third", 30), edit("second", 20), write], { content: "third" }, "third"],
    ["an edit by another user", [edit("forged", 99, ME), write, edit("forged", 99, ME)], { content: "first" }, "first"],
    [
      "an edit by another user and one by the sender",
      [edit("true", 1), edit("no", 2, ME), write],
      { content: "true" },
      "true",
    ],
    [
      "a deletion, then an older edit and history",
      [write, redact, edit("x", 9), write],
      { softDeleted: true, content: "" },
      "🚫 Message deleted",
    ],
    [
      "a deletion that is only in the history",
      [write, () => writer.writeMessages([{ ...message, content: "", deleted: true }])],
      { softDeleted: true },
      "🚫 Message deleted",
    ],
    ["a deletion before the message", [redact, write], { softDeleted: true }, "🚫 Message deleted"],
    [
      "a reaction before the message",
      [react("👍"), write],
      { reactions: { "👍": { count: 1, users: [ME], myEventId: "$r" } } },
      "first",
    ],
    [
      "a reaction that is added again before the removal of the first one arrives",
      [write, react("👍"), react("👍", "$again"), () => writer.writeRedaction({ redactedEventId: "$r", roomId: ROOM })],
      { reactions: { "👍": { count: 1, users: [ME], myEventId: "$again", eventIds: { $again: ME } } } },
      "first",
    ],
  ])("%s", async (_, steps, expected, preview) => {
    for (const step of steps) await step();
    expect(await stored("$m")).toMatchObject(expected);
    expect((await room()).lastMessagePreview).toBe(preview);
  });

  it("accepts all emoji as reactions, but no words", async () => {
    const emoji = ["👍", "❤", "❤️", "👍🏽", "👩🏽‍❤️‍💋‍👨🏻", "🏳️‍⚧️", "🏴󠁧󠁢󠁥󠁮󠁧󠁿", "🇨🇭", "#️⃣", "ℹ️"];
    const words = ["✅ 50 NUVOT received", "Paid", "50", "💰paid", "paid💰", "👍\u200Dyes", "__proto__", "constructor"];
    await writer.writeMessage(incoming({ eventId: "$m" }));
    for (const key of [...words, ...emoji]) await react(key, `$${key}`)();
    expect(Object.keys((await stored("$m")).reactions!)).toEqual(emoji);
  });

  it("does not show an own reaction that is being removed, and gives the removal its event id", async () => {
    await writer.writeMessage(incoming({ eventId: "$m" }));
    const payload = { reactionEventId: "client id", eventId: "$m", emoji: "👍" };
    const start = { status: "pending", retries: 0, maxRetries: 5, createdAt: 0, nextAttemptAt: 0 } as const;
    await db.pendingOps.add({ type: "remove_reaction", payload, roomId: ROOM, clientId: "removal", ...start });
    const reaction = { targetEventId: "$m", emoji: "👍" };
    await writer.writeReaction({ ...reaction, eventId: "$mine", senderAddress: ME, isMine: true });
    await writer.writeReaction({ ...reaction, eventId: "$theirs", senderAddress: PEER, isMine: false });
    expect((await stored("$m")).reactions).toMatchObject({ "👍": { users: [PEER] } });
    expect(await db.pendingOps.toArray()).toMatchObject([{ payload: { reactionEventId: "$mine" } }]);

    await writer.writeReaction({ ...reaction, eventId: "$fromOtherDevice", senderAddress: ME, isMine: true });
    expect((await stored("$m")).reactions).toMatchObject({ "👍": { users: [PEER, ME] } });
  });

  it.each([true, false])("removes a reaction from an old message (target stored: %s)", async (isNoted) => {
    await write();
    await react("👍")();
    if (!isNoted) await db.syncState.clear(); // as stored by an earlier version
    const later = Array.from({ length: 600 }, () => incoming({ timestamp: message.timestamp + 1 }));
    await writer.writeMessages(later);
    await writer.writeRedaction({ redactedEventId: "$r", roomId: "!elsewhere" });
    expect((await stored("$m")).reactions).toHaveProperty("👍");
    await writer.writeRedaction({ redactedEventId: "$r", roomId: ROOM });
    expect((await stored("$m")).reactions).toEqual({});
    writer = new EventWriter(db, messages, rooms);
    await react("👍")(); // the client reports it again after its start
    expect((await stored("$m")).reactions).toEqual({});
  });

  it("also changes messages and reactions that are still in a buffer", async () => {
    writer.enableBatching();
    await write();
    await writer.writeMessageBuffered(incoming({ eventId: "$buffered" }));
    await react("👍")();
    await react("👎", "$kept")();
    await writer.writeRedaction({ redactedEventId: "$r", roomId: ROOM });
    await writer.writeRedaction({ redactedEventId: "$buffered", roomId: ROOM });
    await writer.flushWriteBuffer();
    expect(Object.keys((await stored("$m")).reactions ?? {})).toEqual(["👎"]);
    expect((await stored("$buffered")).softDeleted).toBe(true);
  });

  it("empties the quotes of a deleted message, also in replies that are stored later", async () => {
    const replyTo = { id: "$m", senderId: PEER, content: "first", type: "text" } as const;
    await writer.writeMessages([message, incoming({ eventId: "$reply", replyTo })]);
    await redact();
    await writer.writeMessages([incoming({ eventId: "$late", replyTo })]);
    const emptied = { ...replyTo, senderId: "", content: "", deleted: true };
    for (const id of ["$reply", "$late"]) expect((await stored(id)).replyTo).toEqual(emptied);
  });
});

it("shows no preview of a link that an edit has removed while the preview was loading", async () => {
  await writer.writeMessage(incoming({ eventId: "$m", content: "https://a.example" }));
  const fetchPreview = async (url: string) => {
    await writer.writeEdit(ROOM, { targetEventId: "$m", senderAddress: PEER, newContent: "no link" });
    return { url };
  };
  await storeLinkPreview(db, fetchPreview, await stored("$m"));
  expect((await stored("$m")).linkPreview).toBeUndefined();
});

it("counts one vote per user, ignores unknown options, and lets only the poll's sender end it", async () => {
  const options = [
    { id: "a", text: "A" },
    { id: "b", text: "B" },
  ];
  const poll = incoming({ eventId: "$poll", type: "poll", pollInfo: { question: "?", options, votes: {} } });
  await writer.writeVote({ pollEventId: "$poll", voter: ME, optionId: "a", isMine: true });
  await writer.writeVote({ pollEventId: "$poll", voter: ME, optionId: "b", isMine: true });
  await writer.writePollEnd("$poll", ME);
  await writer.writeMessage(poll);
  await writer.writeVote({ pollEventId: "$poll", voter: "PThird", optionId: "__proto__", isMine: false });
  expect((await stored("$poll")).pollInfo).toEqual({ question: "?", options, votes: { b: [ME] }, myVote: "b" });
  await writer.writePollEnd("$poll", PEER);
  expect((await stored("$poll")).pollInfo).toMatchObject({ ended: true, endedBy: PEER });
});

it("lets only a message's sender delete it without a trace", async () => {
  await writer.writeMessages([incoming({ eventId: "$his" }), incoming({ eventId: "$mine", senderId: ME })]);
  for (const redactedEventId of ["$his", "$mine"])
    await writer.writeRedaction({ redactedEventId, roomId: ROOM, withoutTraceBy: PEER });
  expect(await messages.getMessages(ROOM)).toMatchObject([{ eventId: "$mine", content: "", deleted: true }]);
});

it("does not let events in one room change messages in another", async () => {
  const options = [{ id: "a", text: "A" }];
  const poll = incoming({ eventId: "$poll", type: "poll", pollInfo: { question: "?", options, votes: {} } });
  const message = incoming({ eventId: "$m" });
  await writer.writeMessages([message, poll]);
  const before = await db.messages.toArray();
  const elsewhere = { roomId: "!elsewhere:test", senderAddress: PEER, isMine: false };
  await writer.writeRedaction({ redactedEventId: "$m", roomId: elsewhere.roomId });
  await writer.writeEdit(elsewhere.roomId, { targetEventId: "$m", senderAddress: PEER, newContent: "second" });
  await writer.writeReaction({ ...elsewhere, eventId: "$r", targetEventId: "$m", emoji: "👎" });
  await writer.writeVote({ ...elsewhere, pollEventId: "$poll", voter: PEER, optionId: "a" });
  await writer.writePollEnd("$poll", PEER, elsewhere.roomId);
  await writer.writeMessages([message]); // arrives again with the history
  expect(await db.messages.toArray()).toEqual(before);
});

describe("a message that cannot be decrypted yet", () => {
  it("is shown in the room list with its sender, and queued once", async () => {
    await writer.writeMessage(incoming({ content: "readable" }));
    const message = undecrypted({ senderId: "PThird" });
    await writer.writeMessage(message);
    await writer.writeMessages([message]);
    expect(await room()).toMatchObject({
      lastMessagePreview: ENCRYPTED_PLACEHOLDER,
      lastMessageSenderId: "PThird",
      lastMessageDecryptionStatus: "pending",
    });
    expect(await db.decryptionQueue.toArray()).toMatchObject([{ eventId: message.eventId, status: "queued" }]);
  });

  it("gets its text from the history if that can be decrypted", async () => {
    const message = undecrypted();
    await writer.writeMessages([message]);
    await writer.writeMessages([{ ...message, content: "clear", encryptedRaw: undefined }]);
    expect(await stored(message.eventId)).toMatchObject({ content: "clear", decryptionStatus: "ok" });
    expect((await room()).lastMessagePreview).toBe("clear");
    expect(await db.decryptionQueue.count()).toBe(0);
  });
});

it("does not store messages up to the cleared time, or show them in the room list", async () => {
  const message = incoming({ timestamp: 1000 });
  writer.setClearedAtTs(ROOM, 1000);
  await writer.writeMessages([message, { ...message, eventId: "$later", timestamp: 1001 }]);
  expect((await messages.getMessages(ROOM)).map(({ eventId }) => eventId)).toEqual(["$later"]);
});

it("writes the other messages of a batch when one can't be stored", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  writer.enableBatching();
  await writer.writeMessageBuffered(incoming({ content: "one" }));
  const unstorable = { question: (() => "") as unknown as string, options: [], votes: {} };
  await writer.writeMessageBuffered(incoming({ content: "broken", pollInfo: unstorable }));
  await writer.writeMessageBuffered(incoming({ content: "two" }));
  await writer.disposeBuffer();
  expect(await texts()).toEqual(["one", "two"]);

  await writer.writeMessages([incoming({ content: "three" }), incoming({ pollInfo: unstorable })]);
  expect(await texts()).toEqual(["one", "two", "three"]);
  vi.spyOn(db.messages, "bulkAdd").mockRejectedValue(new DOMException("", "QuotaExceededError"));
  await expect(writer.writeMessages([incoming()])).rejects.toThrow(); // the caller loads them again
});

it("limits the number and length of edits and reactions stored for a message", async () => {
  const edit = (editTs: number) => ({
    targetEventId: "$m",
    senderAddress: PEER,
    newContent: `wording ${editTs}`,
    editTs,
  });
  for (const time of [2000, 4000, 3000]) await writer.writeEdit(ROOM, edit(time));
  expect((await db.earlyChanges.get("$m"))?.changes).toEqual([{ edit: edit(4000) }]);
  await writer.writeMessage(incoming({ eventId: "$m", senderId: PEER, timestamp: 1000 }));
  const emojiOf = (n: number) => String.fromCodePoint(0x1f300 + n);
  const react = (n: number, isMine = false) =>
    writer.writeReaction({
      eventId: `$r${n}`,
      targetEventId: "$m",
      emoji: emojiOf(n),
      senderAddress: isMine ? ME : PEER,
      isMine,
    });
  for (let n = 0; n < 110; n++) await react(n);
  await react(500, true);
  const [message] = await db.messages.toArray();
  expect(message.content).toBe("wording 4000");
  expect(Object.keys(message.reactions!)).toHaveLength(101);
  const words = {
    eventId: "$w",
    targetEventId: "$m",
    emoji: "no emoji ".repeat(1000),
    senderAddress: PEER,
    isMine: false,
  };
  await writer.writeReaction(words);
  expect((await room()).lastMessageReaction?.emoji).toBe(emojiOf(500));
});

it("shows the reaction of a message that becomes the room's last one again", async () => {
  await writer.ensureRoomExists(ROOM);
  await writer.writeMessage(incoming({ eventId: "$m", timestamp: 1000 }));
  await writer.writeMessage(incoming({ eventId: "$newer", timestamp: 2000 }));
  const reaction = { eventId: "$r", targetEventId: "$m", emoji: "👍", senderAddress: ME, isMine: true };
  await writer.writeReaction(reaction);
  expect((await room()).lastMessageReaction).toBeNull();
  await writer.writeRedaction({ redactedEventId: "$newer", roomId: ROOM, withoutTraceBy: PEER });
  expect(await room()).toMatchObject({
    lastMessageEventId: "$m",
    lastMessageReaction: { emoji: "👍", senderAddress: ME },
  });
});
