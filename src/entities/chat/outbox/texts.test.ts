import { newCredentials, server, until } from "#entities/chat/matrix/testServer";
import {
  crypto,
  db,
  isIdle,
  messages,
  otherRoomId,
  outbox,
  receivedEvents,
  roomId,
  sendText,
  startOutbox,
  textsIn,
  write,
} from "./testOutbox";
import { MatrixError } from "matrix-js-sdk";
import { describe, expect, it, vi } from "vitest";
import type { RoomCrypto } from "./chooseCrypto";

const { readMessageText } = await import("#entities/chat/db/index");
const { getMatrixClientService, resetMatrixClientService } = await import("#entities/chat/matrix/index");
const { sleep } = await import("#shared/lib/async/timeout");
const { useToast } = await import("#shared/lib/page/toast");
const { OperationQueue } = await import("./operationQueue");
const { transientRetryDelay } = await import("./sendFailures");
const { submitEdit } = await import("./index");

describe("texts", () => {
  it("arrive once and in order, although responses are lost and requests refused", async () => {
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

  it("that a closed page was sending are sent as soon as the disk has space again", async () => {
    outbox.dispose();
    await write("left");
    await db.pendingOps.toCollection().modify({ status: "syncing", lastAttemptAt: Date.now() });
    vi.spyOn(console, "error").mockImplementation(() => {});
    const starting = vi
      .spyOn(OperationQueue.prototype, "requeueInterrupted")
      .mockRejectedValueOnce(new Error("disk full"));
    startOutbox();
    await until(isIdle);
    starting.mockRestore();
    await until(() => textsIn().length);
    expect(textsIn()).toEqual(["left"]);
  });

  it("that a tab was sending when it ceased to be the leader are sent", async () => {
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

  it("are never taken for a transfer, whatever the user types", async () => {
    const typed = JSON.stringify({ _transfer: true, txId: "ab".repeat(32), amount: 100, from: "me", to: "PBen" });
    await submitEdit(outbox, await sendText("hello"), typed);
    await write(typed);
    await until(() => textsIn().length === 3);
    expect(textsIn().map((text) => readMessageText(text, "me").type)).toEqual(["text", "text", "text"]);
  });

  it("are sent before their account is closed, even if the client was still connecting", async () => {
    const isUpToDate = vi.spyOn(getMatrixClientService(), "isUpToDate").mockReturnValue(false);
    await write("early");
    const finishing = outbox.finishSending();
    isUpToDate.mockRestore();
    await finishing;
    expect(await isIdle()).toBe(true);
  });

  it("are sent once, even if the first attempt is only in the server's history", async () => {
    outbox.setOnline(false);
    const { clientId } = await write("once");
    const service = getMatrixClientService();
    const eventId = await service.sendText(roomId, btoa("once"), clientId);
    await db.pendingOps.toCollection().modify({ lastAttemptAt: Date.now() });
    await until(() => textsIn().length === 1);
    // many messages from another device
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

  it("are not searched in the history if the server has rejected them", async () => {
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
    expect(finding).toHaveBeenCalledTimes(2); // the first attempt may have reached the server
  });

  it("in one chat are not delayed by many in another one, when the server limits the rate", async () => {
    const service = getMatrixClientService();
    const send = service.sendEncryptedText.bind(service);
    let openAt = 0;
    let work = Promise.resolve(); // responses to rejected requests are delayed too
    const sending = vi.spyOn(service, "sendEncryptedText").mockImplementation(async (...message) => {
      const retry_after_ms = openAt - Date.now();
      if (retry_after_ms <= 0) {
        openAt = Date.now() + 600;
        work = sleep(50);
        await work;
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

  it("wait for the server's rate limit even if the device's clock has passed the time that it names", () => {
    const headers = new Headers({ "Retry-After": new Date(Date.now() - 60_000).toUTCString() });
    const error = new MatrixError({ errcode: "M_LIMIT_EXCEEDED" }, 429, undefined, undefined, headers);
    expect(transientRetryDelay(error, "SYNCING")).toBeGreaterThan(0);
  });

  it("that a closed page has left are sent, even if the clock was put back since", async () => {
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

  it("don't wait for a time from a wrong clock once that is corrected", async () => {
    server.controls.fail("/send/m.room.message", 502, "M_UNKNOWN", 1);
    await write("on time");
    await until(async () => (await db.pendingOps.toCollection().first())?.retries);
    const tomorrow = Date.now() + 86_400_000;
    await db.pendingOps.toCollection().modify({ lastAttemptAt: tomorrow, nextAttemptAt: tomorrow + 2000 });
    outbox.processQueue(); // as the watchdog does
    await until(() => textsIn().length === 1);
  });

  it("are sent as soon as a full disk has space again", async () => {
    server.controls.delay("/send/m.room.message", 300, 1);
    const { clientId } = await write("meanwhile");
    await until(async () => (await db.pendingOps.where("status").equals("syncing").count()) === 1);
    const put = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
      throw new DOMException("full", "QuotaExceededError");
    });
    await until(() => textsIn().length === 1);
    await sleep(500); // immediate retries fail too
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

  it("are never sent unencrypted to a private room, but as soon as the keys arrive", async () => {
    crypto.hasKeys = false;
    await write("secret");
    await until(async () => (await db.pendingOps.toCollection().first())?.nextAttemptAt);
    expect(await db.pendingOps.toCollection().first()).toMatchObject({ status: "pending", retries: 0 });
    expect(receivedEvents).toEqual([]);
    crypto.hasKeys = true;
    await outbox.retryRoom(roomId);
    await until(() => textsIn().length === 1);
    expect(receivedEvents[0].getContent().msgtype).toBe("m.encrypted");
  });

  it("wait for a room that the next sync brings", async () => {
    crypto.hasKeys = false;
    const syncState = vi.spyOn(getMatrixClientService(), "getSyncState").mockReturnValue("PREPARED");
    await write("early", "!new:room");
    await until(async () => (await db.pendingOps.toCollection().first())?.nextAttemptAt);
    expect(await db.pendingOps.toCollection().first()).toMatchObject({ status: "pending", retries: 0 });
    syncState.mockRestore();
  });

  it("fail at once if they are too long for an event, with an error message", async () => {
    const { clientId } = await write("x".repeat(65_000));
    await until(async () => (await messages.getByClientId(clientId))?.status === "failed");
    expect(useToast().show.value).toBe(true);
    await write("short");
    await until(() => textsIn().length === 1);
  });

  it("are not sent if they were deleted before, and redacted if the server has them nevertheless", async () => {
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
    await until(() => receivedEvents.some((event) => event.getType() === "m.room.redaction"));
    expect(textsIn()).toEqual([]);
  });
});

it("uses the event id in replies to and edits of a message that was unsent at first", async () => {
  outbox.setOnline(false);
  const question = await write("question");
  const payload = { content: "answer", replyToEventId: question.clientId };
  await outbox.submit({ roomId, senderId: "me", content: "answer" }, "send_message", payload);
  await db.pendingOps.toCollection().modify({ lastAttemptAt: Date.now() }); // the server may have received it
  await submitEdit(outbox, question.clientId, "better question");
  outbox.setOnline(true);
  await until(() => receivedEvents.filter((event) => event.getType() === "m.room.message").length === 3);
  const [sent, answer, edit] = receivedEvents.map((event) => event.getWireContent());
  const eventId = (await messages.getByClientId(question.clientId))?.eventId;
  expect(atob(sent.body)).toBe("question");
  expect(answer["m.relates_to"]).toEqual({ "m.in_reply_to": { event_id: eventId } });
  expect(edit["m.relates_to"]).toEqual({ rel_type: "m.replace", event_id: eventId });
});

it("sends nothing from another account that has become active", async () => {
  outbox.dispose();
  const keys = Promise.withResolvers<RoomCrypto>();
  startOutbox(() => keys.promise);
  const { clientId } = await write("mine alone");
  await until(async () => (await db.pendingOps.where("status").equals("syncing").count()) === 1);

  const next = newCredentials();
  await getMatrixClientService().invite(roomId, getMatrixClientService().matrixId(next.username));
  resetMatrixClientService();
  getMatrixClientService().setCredentials(next);
  await getMatrixClientService().init();
  await getMatrixClientService().joinRoom(roomId);
  await until(() => getMatrixClientService().getRoom(roomId)?.getMyMembership() === "join");
  keys.resolve(crypto);
  await until(async () => (await db.pendingOps.toCollection().first())?.status !== "syncing");
  expect((await messages.getByClientId(clientId))?.eventId).toBeNull();
});
