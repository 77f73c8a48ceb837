import { server, until } from "#entities/chat/matrix/testServer";
import {
  db,
  isIdle,
  messages,
  outbox,
  receivedEvents,
  roomId,
  sendText,
  startOutbox,
  textsIn,
  write,
} from "./testOutbox";
import { describe, expect, it, vi } from "vitest";

const { EventWriter, localToMessage, RoomRepository } = await import("#entities/chat/db/index");
const { getMatrixClientService } = await import("#entities/chat/matrix/index");
const { useToast } = await import("#shared/lib/page/toast");
const { submitEdit, toggleReaction } = await import("./index");
const { EncryptionUnavailableError } = await import("./chooseCrypto");

it("a text that is edited before it was sent is sent once, with the new text", async () => {
  outbox.setOnline(false);
  const { clientId } = await write("see you at fife");
  await submitEdit(outbox, clientId, "see you at five");
  outbox.setOnline(true);
  await until(isIdle);
  await until(() => receivedEvents.length);
  expect(textsIn()).toEqual(["see you at five"]);
  const stored = await messages.getByClientId(clientId);
  expect(stored?.content).toBe("see you at five");
  expect(stored?.edited).toBeUndefined();
});

it.each([
  ["", () => {}],
  [
    ", also after a reload",
    () => {
      outbox.dispose();
      startOutbox();
    },
  ],
])("a text that the user declines while it is being sent is not retried if that fails%s", async (_, reload) => {
  vi.spyOn(getMatrixClientService(), "sendEncryptedText").mockImplementationOnce(async () => {
    await outbox.declineRoom(roomId);
    reload();
    throw new Error("refused");
  });
  const { clientId } = await write("only for you");
  await until(async () => (await messages.getByClientId(clientId))?.status === "failed");
  await outbox.retryAllFailed();
  await write("next");
  await until(() => textsIn().length);
  expect(textsIn()).toEqual(["next"]);
});

it("a declined text that has reached the server anyway is not sent twice when the user retries it", async () => {
  const service = getMatrixClientService();
  const send = service.sendEncryptedText.bind(service);
  vi.spyOn(service, "sendEncryptedText").mockImplementationOnce(async (...text) => {
    await send(...text);
    await outbox.declineRoom(roomId);
    throw new Error("no answer");
  });
  const { clientId } = await write("once");
  await until(async () => (await messages.getByClientId(clientId))?.status === "failed");
  await until(() => textsIn().length);
  service.getRoom(roomId)!.resetLiveTimeline("gap");
  server.controls.forgetTransactions();
  await outbox.retryMessage(clientId);
  await until(isIdle);
  await sendText("next");
  await until(() => textsIn().includes("next"));
  expect(textsIn()).toEqual(["once", "next"]);
});

it("a declined text that the server can't have is sent with its latest edit when the user retries it", async () => {
  vi.spyOn(getMatrixClientService(), "sendEncryptedText").mockImplementationOnce(async () => {
    await outbox.declineRoom(roomId);
    throw new EncryptionUnavailableError("keys are missing");
  });
  const { clientId } = await write("secret");
  await until(async () => (await messages.getByClientId(clientId))?.status === "failed");
  await submitEdit(outbox, clientId, "harmless");
  await outbox.retryMessage(clientId);
  await until(() => textsIn().length);
  expect(textsIn()).toEqual(["harmless"]);
});

it("shows a message again if its deletion is refused, and otherwise deletes its edits too", async () => {
  const eventId = await sendText("before");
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

  const editId = receivedEvents.find((event) => event.getRelation()?.rel_type === "m.replace")!.getId()!;
  server.controls.fail(`/redact/${encodeURIComponent(editId)}`, 502, "M_UNKNOWN", 1);
  server.controls.fail("/redact/%24ofOthers", 403, "M_FORBIDDEN", 9);
  vi.spyOn(getMatrixClientService(), "fetchEditIds")
    .mockResolvedValueOnce(["$ofOthers", editId])
    .mockResolvedValueOnce([]);
  await remove();
  await until(() => textsIn().length === 1);
});

describe("edits", () => {
  /** The status and text that the view shows. */
  const shownState = async (id: string) => {
    const { status, content } = localToMessage((await messages.getById(id))!, 0, "me");
    return `${status}: ${content}`;
  };

  it("that the server refuses are marked as not sent, and can be retried", async () => {
    const eventId = await sendText("before");
    server.controls.fail("/send/m.room.message", 403, "M_FORBIDDEN", 1);
    await submitEdit(outbox, eventId, "after");
    await until(async () => (await shownState(eventId)) === "failed: after");
    await write("next"); // not delayed by the refused edit
    await until(() => textsIn().length === 2);
    const { clientId } = (await messages.getByEventId(eventId))!;
    expect(await outbox.retryMessage(clientId)).toBe(true);
    await until(isIdle);
    expect(await shownState(eventId)).toBe("sent: after");
    await until(() => textsIn().length === 3);
    expect(textsIn()).toEqual(["after", "next", "after"]);
  });

  it("that the user declines are marked as not sent, without an error message", async () => {
    const eventId = await sendText("before");
    outbox.setOnline(false);
    await submitEdit(outbox, eventId, "after");
    const { toast, message } = useToast();
    toast("Copied");
    await outbox.declineRoom(roomId);
    expect(await shownState(eventId)).toBe("failed: after");
    expect(message.value).toBe("Copied");
  });

  it("of a failed text are sent together with it", async () => {
    server.controls.fail("/send/m.room.message", 502, "M_UNKNOWN", 1);
    const message = { roomId, senderId: "me", content: "wrong" };
    const { clientId } = await messages.createLocal(message, ({ clientId: id }) =>
      outbox.enqueue("send_message", roomId, { content: "wrong" }, id, 1),
    );
    await until(async () => (await shownState(clientId)) === "failed: wrong");
    await submitEdit(outbox, clientId, "right");
    await write("next");
    await until(() => textsIn().length);
    expect(await outbox.retryMessage(clientId)).toBe(true);
    await until(isIdle);
    await until(() => textsIn().length === 3);
    expect(textsIn()).toEqual(["next", "right", "right"]);
    expect(await shownState(clientId)).toBe("sent: right");
  });

  it("are sent even if the previous edit arrives through the sync in the meantime", async () => {
    const eventId = await sendText("first");
    await submitEdit(outbox, eventId, "second");
    await until(isIdle);
    outbox.setOnline(false);
    await submitEdit(outbox, eventId, "third");
    const receiveEdit = async (newContent: string, editTs: number) =>
      messages.edit([{ message: (await messages.getByEventId(eventId))!, newContent, editTs }]);
    const late = Date.now() + 5000;
    await receiveEdit("second", late);
    await receiveEdit("second", late); // the history returns it again
    expect(await shownState(eventId)).toBe("sent: third");
    outbox.setOnline(true);
    await until(() => textsIn().includes("third"));
    await receiveEdit("third", late + 1);
    await receiveEdit("second", late + 2); // the same text again, from another device
    expect(await shownState(eventId)).toBe("sent: second");
  });

  it.each([
    ["never replace later edits from another device", 5000, ["first", "next"]],
    ["replace earlier edits from another device", -5000, ["on the phone", "on the phone", "next"]],
  ])("%s", async (_, later, expected) => {
    const eventId = await sendText("first");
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
  const reactionsAtServer = () =>
    receivedEvents
      .filter((event) => event.getType() === "m.reaction" && !event.isRedacted())
      .map((event) => event.getContent()["m.relates_to"]!.key);

  it("are shown at once, one per message, and only the last one is sent", async () => {
    const id = await sendText("nice");
    outbox.setOnline(false);
    await toggleReaction(outbox, id, "👍");
    expect(await reactionsOf(id)).toEqual(["👍"]);
    await toggleReaction(outbox, id, "❤️");
    expect(await reactionsOf(id)).toEqual(["❤️"]);
    expect(await db.pendingOps.count()).toBe(1);
    outbox.setOnline(true);
    await until(() => reactionsAtServer().length);
    await until(isIdle);
    await toggleReaction(outbox, id, "😮");
    await until(() => reactionsAtServer().join() === "😮");
    expect(await reactionsOf(id)).toEqual(["😮"]);
  });

  it("can be removed while they are being sent, and are not restored by a late sync", async () => {
    const id = await sendText("nice");
    const writer = new EventWriter(db, messages, new RoomRepository(db));
    server.controls.delay("/send/m.reaction", 300, 1);
    await toggleReaction(outbox, id, "👍");
    await until(async () => (await db.pendingOps.where("status").equals("syncing").count()) === 1);
    await toggleReaction(outbox, id, "👍");
    expect(await reactionsOf(id)).toEqual([]);
    await until(isIdle);
    await until(() => receivedEvents.some((event) => event.getType() === "m.room.redaction"));
    expect(reactionsAtServer()).toEqual([]);
    const eventId = receivedEvents.find((event) => event.getType() === "m.reaction")!.getId()!;
    await writer.writeReaction({ eventId, targetEventId: id, emoji: "👍", senderAddress: db.address, isMine: true });
    expect(await reactionsOf(id)).toEqual([]);
  });

  it("disappear when another device removes them before the sync has returned them", async () => {
    outbox.setOnline(true);
    const id = await sendText("question");
    const writer = new EventWriter(db, messages, new RoomRepository(db));
    await writer.writeRedaction({ roomId, redactedEventId: "$other" });
    await toggleReaction(outbox, id, "👍");
    await until(isIdle);
    const { myEventId } = (await messages.getById(id))!.reactions!["👍"];
    await writer.writeRedaction({ roomId, redactedEventId: myEventId! });
    expect(await reactionsOf(id)).toEqual([]);
  });

  it("stay removed by another device, although the response to the first attempt was lost", async () => {
    const id = await sendText("nice");
    server.controls.dropAnswer("/send/m.reaction", 1);
    await toggleReaction(outbox, id, "👍");
    await until(() => reactionsAtServer().length);
    await getMatrixClientService().redactEvent(roomId, receivedEvents.at(-1)!.getId()!);
    await until(isIdle);
    expect(await reactionsOf(id)).toEqual([]);
  });

  it("are restored to the previous state if the server refuses them or their removal", async () => {
    const id = await sendText("nice");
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
    await until(() => receivedEvents.some((event) => event.getType() === "m.room.redaction"));
  });
});
