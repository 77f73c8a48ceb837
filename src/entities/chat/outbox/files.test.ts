import { server, until } from "#entities/chat/matrix/testServer";
import {
  receivedEvents,
  credentials,
  crypto,
  db,
  isIdle,
  messages,
  outbox,
  roomId,
  startOutbox,
  write,
} from "./testOutbox";
import { afterEach, describe, expect, it, vi } from "vitest";

const { fetchMedia, getMatrixClientService } = await import("#entities/chat/matrix/index");
const { mediaCacheKey, openMediaCache } = await import("#entities/chat/media/index");
const { sleep } = await import("#shared/lib/async/timeout");
const { useToast } = await import("#shared/lib/page/toast");
const { submitEdit } = await import("./index");

it("uploads a file once, even if its event is refused at first, and stores it in the media cache", async () => {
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
  await until(() => receivedEvents.length);
  const secrets = { block: 1, keys: "k", v: 2 };
  expect(receivedEvents[0].getContent()).toMatchObject({ msgtype: "m.image", url: remoteUrl, info: { w: 1, secrets } });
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
    receivedEvents.filter((event) => event.getType() === "m.room.message").map((event) => event.getContent().msgtype);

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
  /** Moves the clock forward, so that texts no longer wait for earlier files. */
  const passTime = () => {
    const now = Date.now;
    vi.spyOn(Date, "now").mockImplementation(() => now() + 15_000);
  };

  it("that the user declines during their upload are only sent if the user retries them", async () => {
    const letThrough = holdUploads(1);
    const { clientId } = await submitFile("film");
    await until(isUploading);
    await outbox.declineRoom(roomId);
    const [, , signal] = vi.mocked(getMatrixClientService().uploadContent).mock.lastCall!;
    expect(signal?.aborted).toBe(true);
    letThrough();
    await write("next");
    await until(() => kinds().length);
    expect((await messages.getByClientId(clientId))?.status).toBe("failed");
    await outbox.retryMessage(clientId);
    await until(() => kinds().length === 2);
  });

  it("arrive before texts that were written later", async () => {
    server.controls.delay("/upload", 700, 1);
    await submitFile("a");
    await until(isUploading);
    await write("after");
    await until(() => kinds().length === 2);
    expect(kinds()).toEqual(["m.file", "m.encrypted"]);
    await until(isIdle);
  });

  it("don't delay texts for long", async () => {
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

  it("don't delay texts when the account is closed", async () => {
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

  it("that are sent together arrive in order, also with texts, even if the first upload takes longest", async () => {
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
    const contents = receivedEvents
      .filter((event) => event.getType() === "m.room.message")
      .map((event) => event.getContent());
    const said = contents.map(({ msgtype, body }) => (msgtype === "m.file" ? JSON.parse(body).name : atob(body)));
    expect(said).toEqual(["by itself", "meanwhile", "a", "b", "c", "with them"]);
  });

  it("only delay replies to them, which need their event id", async () => {
    const release = holdUploads(1);
    const { clientId } = await submitFile("a");
    const payload = { content: "answer", replyToEventId: clientId };
    await outbox.submit({ roomId, senderId: "me", content: "answer" }, "send_message", payload);
    passTime();
    await write("meanwhile");
    await until(() => kinds().length);
    release();
    await until(() => kinds().length === 3);
    const [, file, answer] = receivedEvents.filter((event) => event.getType() === "m.room.message");
    expect(atob(answer.getWireContent().body)).toBe("answer");
    expect(answer.getWireContent()["m.relates_to"]).toEqual({ "m.in_reply_to": { event_id: file.getId() } });
  });

  it("whose caption is edited during the upload don't delay texts, and arrive with the new caption", async () => {
    const release = holdUploads(1);
    const { clientId } = await submitFile("a");
    await submitEdit(outbox, clientId, "corrected");
    passTime();
    await write("meanwhile");
    await until(() => kinds().length);
    release();
    await until(() => kinds().length === 3);
    const [text, file, edit] = receivedEvents.filter((event) => event.getType() === "m.room.message");
    expect([text, edit].map((event) => atob(event.getWireContent().body))).toEqual(["meanwhile", "corrected"]);
    expect(edit.getWireContent()["m.relates_to"]).toEqual({ rel_type: "m.replace", event_id: file.getId() });
  });

  it("that were sent just before the page was closed are not sent again", async () => {
    await submitFile("a");
    const operation = (await db.pendingOps.toCollection().first())!;
    await until(isIdle);
    outbox.dispose();
    await db.pendingOps.add({ ...operation, status: "syncing" });
    startOutbox();
    await until(isIdle, 1500);
  });

  it("deleted during their upload, by any tab, are not sent", async () => {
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

  it("that wait for keys are not tried again and again after the clock was put back", async () => {
    crypto.hasKeys = false;
    await submitFile("a");
    await until(async () => (await db.pendingOps.toCollection().first())?.nextAttemptAt);
    const tomorrow = Date.now() + 86_400_000;
    await db.pendingOps.toCollection().modify({ lastAttemptAt: tomorrow, nextAttemptAt: tomorrow });
    const trying = vi.spyOn(crypto, "canBeEncrypt");
    outbox.processQueue(); // as the watchdog does
    await until(() => trying.mock.calls.length);
    await sleep(300);
    expect(trying).toHaveBeenCalledOnce();
    expect(await db.pendingOps.toCollection().first()).toMatchObject({ isUnsent: true }); // so it is not searched at the server
  });

  it("are sent to large groups, whose keys fit into an event only once", async () => {
    const secrets = { block: 10, keys: "k".repeat(50_000), v: 2 };
    vi.spyOn(crypto, "encryptFile").mockResolvedValueOnce({ file: new Blob(["sealed"]), secrets });
    await submitFile("a");
    await until(() => receivedEvents.length);
    expect(JSON.parse(receivedEvents[0].getContent().body)).toMatchObject({ name: "a", secrets });
  });

  it("too large for the server are not retried, and the user is told the limit", async () => {
    const { settings } = server.controls;
    const limit = settings.maxUploadSize;
    settings.maxUploadSize = 2 * 1024 ** 2;
    const uploads = vi.spyOn(getMatrixClientService(), "uploadContent");
    const { clientId } = await submitFile("film", 3 * 1024 ** 2);
    await until(async () => (await messages.getByClientId(clientId))?.status === "failed");
    await until(() => useToast().message.value.startsWith("File too large"));
    expect(await db.pendingOps.toArray()).toMatchObject([{ status: "failed", retries: 1 }]);

    outbox.setOnline(false);
    outbox.setOnline(true);
    await write("after a break");
    await until(() => kinds().length === 1);
    expect(uploads).toHaveBeenCalledTimes(1);

    settings.maxUploadSize = limit;
    expect(await outbox.retryMessage(clientId)).toBe(true);
    await until(() => kinds().length === 2);
  });

  it("refused by a proxy are not retried forever, although the browser hides its response", async () => {
    const cutOff = new DOMException("", "AbortError");
    vi.spyOn(getMatrixClientService(), "uploadContent").mockRejectedValue(cutOff);
    const { clientId } = await submitFile("film", 3 * 1024 ** 2);
    await until(async () => (await messages.getByClientId(clientId))?.status === "failed");
    await until(() => useToast().message.value.startsWith("The server takes no files of that size"));
    expect(await db.pendingOps.toArray()).toMatchObject([{ status: "failed", retries: 1 }]);
  });
});
