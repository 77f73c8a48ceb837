import { base64 } from "@scure/base";
import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, h, nextTick, ref, type App } from "vue";
import { useAuthStore } from "#entities/auth/index";
import { sendAudio, sendGif } from "#entities/chat/actions/index";
import { useDraftsOf } from "#entities/chat/drafts/index";
import { deleteChatDb, initChatDb } from "#entities/chat/kit/index";
import { leaveChat, useChatStore } from "#entities/chat/store/index";
import MessageComposer from "../MessageComposer.vue";

/** 128 × 64 pixels, with a rotation by 90°. */
const IPHONE_PHOTO =
  "AAAAHGZ0eXBoZWljAAAAAG1pZjFoZWljbWlhZgAAAUptZXRhAAAAAAAAACFoZGxyAAAAAAAAAABwaWN0AAAAAAAAAAAAAAAAAAAAAA5waXRtAAAAAAABAAAAImlsb2MAAAAAREAAAQABAAAAAAFkAAEAAAAKAAAAKQAAACNpaW5mAAAAAAABAAAAFWluZmUCAAAAAAEAAGh2YzEAAAAAymlwcnAAAACraXBjbwAAAHZodmNDAQQIAAAAAAAAAAAAHvAA/P36+gAADwMgAAEAF0ABDAH//wQIAAADAJ24AAADAAAeugJAIQABACpCAQEECAAAAwCduAAAAwAAHqAQIEE2W6kkprm4EBAwIAAAAwAgAAADACEiAAEAB0QBwXKwIkAAAAAUaXNwZQAAAAAAAACAAAAAQAAAABBwaXhpAAAAAAMKCgoAAAAJaXJvdAEAAAAXaXBtYQAAAAAAAAABAAEEgQKDhAAAADFtZGF0AAAAJSgBrwSY/M3r/UNk7tf3uNYnG9f/aPlk1gs0OyARq6phbbrKPPg=";

const ROOM = "!lake:localhost";
const OTHER = "!other:localhost";

let app: App;
let chat: ReturnType<typeof useChatStore>;
const roomId = ref(ROOM);
const onSent = vi.fn();

beforeEach(async () => {
  await page.viewport(1000, 600);
  document.body.replaceChildren(document.createElement("main"));
  roomId.value = ROOM;
  app = createApp(() => h(MessageComposer, { roomId: roomId.value, onSent }));
  app.use(createPinia());
  app.runWithContext(useAuthStore);
  chat = app.runWithContext(useChatStore);
  useDraftsOf("PMe");
  chat.setChatDbKit(initChatDb("PMe", async () => undefined));
  vi.spyOn(chat.service, "getUploadLimit").mockResolvedValue(3 * 2 ** 20);
  app.mount("main");
});
afterEach(async () => {
  app.unmount();
  leaveChat();
  await deleteChatDb();
});

async function picture(name: string, width = 40): Promise<File> {
  const canvas = new OffscreenCanvas(width, 30);
  canvas.getContext("2d");
  return new File([await canvas.convertToBlob()], name, { type: "image/png" });
}
const textFile = (name: string, size = 9) => new File(["x".repeat(size)], name, { type: "text/plain" });
const video = (name: string) => new File(["no real one"], name); // without a MIME type, as some systems provide files

function paste(files: File[], texts: Record<string, string> = {}): void {
  const clipboardData = new DataTransfer();
  for (const file of files) clipboardData.items.add(file);
  for (const [type, text] of Object.entries(texts)) clipboardData.items.add(text, type);
  const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
  page.getByRole("textbox", { name: "Message" }).element().dispatchEvent(event);
}

const preview = page.getByRole("dialog");
const caption = preview.getByRole("textbox");
const send = preview.getByRole("button", { name: "Send" });
const stored = async (room = ROOM) =>
  (await chat.getDbKit().messages.getMessages(room, 100)).map(({ type, content }) => `${type}: ${content}`);

/** False when the browser asks before closing the page. */
const mayClosePage = () => dispatchEvent(new Event("beforeunload", { cancelable: true }));

test("pictures are sent in their order and upright, the last with the caption; a document is sent at once", async () => {
  const photo = new File([new Uint8Array(base64.decode(IPHONE_PHOTO))], "IMG_1.HEIC");
  paste([photo, await picture("b.png"), textFile("notes.txt"), await picture("c.png"), video("d.mp4")]);
  await expect.poll(stored).toEqual(["file: notes.txt"]);
  await expect.element(preview.getByText("1 / 4")).toBeVisible();
  await preview.getByRole("button", { name: "Remove b.png" }).click();
  await caption.fill("At the lake");
  expect(mayClosePage()).toBe(false);
  await userEvent.keyboard("{Enter}");
  await expect.poll(stored).toEqual(["file: notes.txt", "image: IMG_1.jpg", "image: At the lake", "video: d.mp4"]);
  await expect.element(preview).not.toBeInTheDocument();
  expect(mayClosePage()).toBe(true);
  const [, first, second] = await chat.getDbKit().messages.getMessages(ROOM, 100);
  expect(first.fileInfo).toMatchObject({ name: "IMG_1.jpg", type: "image/jpeg", w: 64, h: 128 });
  expect(second.fileInfo).toMatchObject({ name: "c.png", caption: "At the lake", captionAbove: false });
});

test("closing the page asks first until a document is stored, also when another room is open", async () => {
  const { outbox } = chat.getDbKit();
  const submitAll = outbox.submitAll.bind(outbox);
  const store = Promise.withResolvers<void>();
  vi.spyOn(outbox, "submitAll").mockImplementationOnce((batch) => store.promise.then(() => submitAll(batch)));
  paste([textFile("notes.txt")]);
  await expect.poll(mayClosePage).toBe(false);
  app.unmount();
  expect(mayClosePage()).toBe(false);
  store.resolve();
  await expect.poll(stored).toEqual(["file: notes.txt"]);
  await expect.poll(mayClosePage).toBe(true);
});

test("a huge picture can be sent before its preview is loaded", async () => {
  vi.stubGlobal(
    "ImageDecoder",
    class {
      decode = () => new Promise(() => {});
    },
  );
  const side = [0x80, 0x3e]; // 16,000
  const head = [...new TextEncoder().encode("GIF89a"), ...side, ...side, 0x80, 0, 0, 0, 0, 0, 255, 255, 255];
  const pixel = [0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 2, 0x44, 1, 0, 0x3b];
  paste([new File([Uint8Array.from([...head, ...pixel])], "huge.gif", { type: "image/gif" })]);
  await send.click();
  await expect.poll(stored).toEqual(["image: huge.gif"]);
  await expect.element(preview).not.toBeInTheDocument();
  vi.unstubAllGlobals();
  const [{ fileInfo }] = await chat.getDbKit().messages.getMessages(ROOM, 1);
  expect(fileInfo).toMatchObject({ w: 16_000, h: 16_000 });
});

test("closing the preview moves the caption to the text field", async () => {
  paste([await picture("a.png")]);
  await caption.fill("At the lake");
  await userEvent.keyboard("{Escape}");
  await expect.element(preview).not.toBeInTheDocument();
  await expect.element(page.getByRole("textbox", { name: "Message" })).toHaveValue("At the lake");
});

test("the caption of videos is sent as a text after them", async () => {
  paste([video("a.mp4"), video("b.mov")]);
  await caption.fill("Both of them");
  await send.click();
  await expect.poll(stored).toEqual(["video: a.mp4", "video: b.mov", "text: Both of them"]);
});

test("an error names files that can't be sent; a batch that can't be stored stays in the preview with its caption", async () => {
  paste([textFile("large.txt", 3 * 2 ** 20 + 1), await picture("a.png"), await picture("b.png")]);
  await expect.element(preview.getByRole("alert")).toHaveTextContent("large.txt. File too large (max 3 MB).");
  await expect.element(preview.getByText("1 / 2")).toBeVisible();

  const { attachments } = chat.getDbKit().db;
  const add = attachments.add.bind(attachments);
  vi.spyOn(attachments, "add").mockImplementationOnce(add).mockRejectedValueOnce(new Error("QuotaExceededError"));
  await caption.fill("Two");
  await send.click();
  await expect.element(preview.getByRole("alert")).toHaveTextContent("The files are still here");
  await expect.element(preview.getByRole("img", { name: "a.png" })).toBeVisible();
  expect(await stored()).toEqual([]);
  await send.click();
  await expect.poll(stored).toEqual(["image: a.png", "image: Two"]);
});

test("an error names files for which the device lacks space", async () => {
  vi.spyOn(navigator.storage, "estimate").mockResolvedValueOnce({ quota: 100, usage: 85 });
  paste(["a.txt", "b.txt"].map((name) => textFile(name)));
  await expect.element(page.getByRole("alert")).toHaveTextContent("b.txt. Not enough space");
  await expect.poll(stored).toEqual(["file: a.txt"]);
});

test("the preview stays with its room, and the end of sending does not scroll another room", async () => {
  paste([await picture("a.png")]);
  await expect.element(preview).toBeVisible();
  roomId.value = OTHER;
  await expect.element(preview).not.toBeInTheDocument();
  roomId.value = ROOM;
  const { outbox } = chat.getDbKit();
  const submitAll = outbox.submitAll.bind(outbox);
  vi.spyOn(outbox, "submitAll").mockImplementationOnce((batch) => {
    roomId.value = OTHER;
    return submitAll(batch);
  });
  const release = vi.spyOn(URL, "revokeObjectURL"); // called for the preview at the end of sending
  onSent.mockReset();
  await send.click();
  await expect.poll(() => release.mock.calls.length).toBe(1);
  expect(onSent).not.toHaveBeenCalled();
  expect([await stored(), await stored(OTHER)]).toEqual([["image: a.png"], []]);
});

test("a file goes to the room where the file dialog was opened, and the preview shows that room", async () => {
  chat.addRoom({
    id: ROOM,
    name: "Lake house",
    isGroup: true,
    members: [],
    membership: "join",
    unreadCount: 0,
    updatedAt: 1,
  });
  const open = vi.spyOn(HTMLInputElement.prototype, "click").mockImplementation(() => {});
  for (const [kind, file] of [
    ["File", textFile("notes.txt")],
    ["Photo or Video", await picture("a.png")],
  ] as const) {
    roomId.value = ROOM;
    await page.getByRole("button", { name: "Attach" }).click();
    await page.getByRole("menuitem", { name: kind }).click();
    roomId.value = OTHER;
    await nextTick();
    const chosen = new DataTransfer();
    chosen.items.add(file);
    const input = open.mock.contexts.at(-1) as HTMLInputElement;
    input.files = chosen.files;
    input.dispatchEvent(new Event("change"));
  }
  open.mockRestore();
  await expect.element(preview).toHaveTextContent("Lake house");
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(await picture("b.png"));
  preview.element().dispatchEvent(new DragEvent("drop", { dataTransfer }));
  await expect.element(preview.getByText("1 / 2")).toBeVisible();
  await send.click();
  await expect.poll(stored).toEqual(["file: notes.txt", "image: a.png", "image: b.png"]);
  expect(await stored(OTHER)).toEqual([]);
});

test("a copied table is pasted as text, though the clipboard also has a picture of it", async () => {
  paste([await picture("table.png")], { "text/plain": "1\t2", "text/html": "<table></table>" });
  paste([textFile("after.txt")]);
  await expect.poll(stored).toEqual(["file: after.txt"]);
  await expect.element(preview).not.toBeInTheDocument();
});

test("voice notes and GIFs are sent with the metadata that other clients expect", async () => {
  const note = new File(["sound"], "voice.webm", { type: "audio/webm" });
  for (const duration of [1.5, Infinity]) await sendAudio(ROOM, note, { duration, waveform: [0, 0.5, 1] });
  await sendGif(ROOM, "data:image/gif;base64,R0lGODlhAQABAAAAACw=", { title: "Waves" });
  const payloads = (await chat.getDbKit().db.pendingOps.toArray()).map(({ payload }) => payload);
  expect(payloads).toMatchObject([
    { msgtype: "m.audio", eventInfo: { duration: 1500, waveform: [0, 512, 1024] } },
    { msgtype: "m.audio", eventInfo: { duration: undefined } },
    { msgtype: "m.image", body: "Waves", eventInfo: { w: 300, h: 300, mimetype: "image/gif" } },
  ]);
});
