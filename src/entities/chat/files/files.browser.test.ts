import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ChatDatabase } from "#entities/chat/db/index";
import { dropMediaCache, openMediaCache } from "#entities/chat/media/index";
import { leaveChat, useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, FileInfo, MessageType } from "#entities/chat/types";
import { accessTokenName } from "#entities/chat/identifiers";
import { vault } from "#shared/lib/storage/vault";
import { settings } from "#shared/config/settings";
import { fileOf, measurePicture } from "./index";

/** The files of the home server, by id. */
const files = new Map<string, BlobPart>();
/** The host and the file id of each request. */
let requests: string[];
/** If set, the server responds only once this resolves. */
let open: Promise<void> | undefined;
/** The URL and the authorization header of each request. */
let sent: [url: string, authorization: string | null][];

beforeEach(() => {
  setActivePinia(createPinia());
  requests = [];
  sent = [];
  open = undefined;
  const real = fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (url, options) => {
    if (!`${url as string}`.startsWith("https:")) return real(url, options);
    const { hostname, pathname } = new URL(url as string);
    if (pathname.endsWith("/versions")) return Response.json({ versions: ["v1.1", "v1.11"] });
    const id = pathname.split("/").at(-1)!;
    requests.push(`${hostname} ${id}`);
    sent.push([url as string, new Headers(options?.headers).get("authorization")]);
    await open;
    const bytes = files.get(id);
    return bytes ? new Response(bytes) : new Response("", { status: 404 });
  });
});
afterEach(() => {
  leaveChat();
  vi.restoreAllMocks();
});

let count = 0;
function message(url: string, type: MessageType = "file", info: Partial<FileInfo> = {}): DisplayMessage {
  const id = `$${++count}`;
  const fileInfo = { name: "a", type: "", size: 1, url, ...info };
  return {
    id,
    _key: `srv_${id}`,
    roomId: "!r",
    senderId: "Ben",
    content: "",
    timestamp: 1,
    status: "sent",
    type,
    fileInfo,
  };
}

test.each([
  ["image/svg+xml", "application/octet-stream"],
  ["Image/SVG+XML; charset=utf-8", "application/octet-stream"],
  ["image/x+xml", "application/octet-stream"],
  ["text/html", "application/octet-stream"],
  ["application/xhtml+xml", "application/octet-stream"],
  ["image/png", "image/png"],
  ["audio/webm;codecs=opus", "audio/webm"],
])("a file that its sender calls %s gets the type %s, so that scripts in it never run", async (type, expected) => {
  files.set("page", "<svg xmlns='http://www.w3.org/2000/svg'><script>alert(1)</script></svg>");
  const url = await fileOf(message("mxc://server/page", "file", { type })).load();
  expect((await (await fetch(url!)).blob()).type).toBe(expected);
});

test.each<MessageType>(["file", "video"])("does not add a missing duration to an attached %s", async (type) => {
  const bytes = Uint8Array.of(0x44, 0x89, 0x88, ...Array(30).fill(0)); // a WebM duration of 0
  files.set("screen", bytes);
  const url = await fileOf(message("mxc://server/screen", type, { type: "video/webm", duration: 3 })).load();
  expect(new Uint8Array(await (await fetch(url!)).arrayBuffer())).toEqual(bytes);
});

/** A grey JPEG. Each of its Huffman tables has one value, with the code 0, so the image data consists of zeros. */
function photoOf(side: number): Uint8Array<ArrayBuffer> {
  const [high, low] = [side >> 8, side & 255];
  const onlyZero = [1, ...Array(16).fill(0)];
  const start = [0xff, 0xd8, 0xff, 0xdb, 0, 67, 0, ...Array(64).fill(1)];
  const frame = [0xff, 0xc0, 0, 11, 8, high, low, high, low, 1, 1, 0x11, 0];
  const tables = [0, 0x10].flatMap((table) => [0xff, 0xc4, 0, 20, table, ...onlyZero]);
  const scan = [0xff, 0xda, 0, 8, 1, 1, 0, 0, 63, 0];
  const head = [...start, ...frame, ...tables, ...scan];
  const photo = new Uint8Array(head.length + (side / 8) ** 2 / 4 + 2);
  photo.set(head);
  photo.set([0xff, 0xd9], photo.length - 2);
  return photo;
}

test("a picture too large for the memory is not shown, a photo is reduced, and both can be saved", async () => {
  const side = [0x80, 0x3e]; // 16,000
  const pixel = [0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 2, 0x44, 1, 0, 0x3b];
  const gif = [...new TextEncoder().encode("GIF89a"), ...side, ...side, 0x80, 0, 0, 0, 0, 0, 255, 255, 255, ...pixel];
  files.set("huge", Uint8Array.from(gif));
  files.set("small", Uint8Array.from(gif.with(7, 0).with(9, 0)));
  const [huge, small] = ["huge", "small"].map((id) =>
    fileOf(message(`mxc://server/${id}`, "image", { type: "image/gif" })),
  );
  expect([await huge.load(), huge.url, huge.errorKind]).toEqual([expect.stringMatching("^blob:"), undefined, "format"]);
  const own = { ...message("blob:own", "image", { w: 16_000, h: 16_000 }), id: "key", _key: "key", status: "sending" };
  expect(fileOf(own as DisplayMessage)).toMatchObject({ url: undefined, preview: undefined, errorKind: undefined });
  await expect.poll(() => fileOf(own as DisplayMessage).errorKind).toBe("format");
  expect(await small.load()).toBe(small.url);

  files.set("photo", photoOf(10_400));
  const photo = fileOf(message("mxc://server/photo", "image", { type: "image/jpeg" }));
  const whole = await photo.load();
  const widths = [whole!, photo.url!].map(async (url) => (await measurePicture(url)).w);
  expect(await Promise.all(widths)).toEqual([10_400, 3900]);
});

test("files cached by earlier versions are not downloaded again, unless they are encrypted", async () => {
  const db = new ChatDatabase("PAnna");
  const cache = openMediaCache({ db });
  for (const [id, kept] of Object.entries({ open: "voice", sealed: "sealed voice" }))
    await cache.put(`mxc://server/${id}`, new Blob([kept]), { roomId: "!r", category: "voice", fileName: "" });
  const info = { size: 5, secrets: { block: 1, keys: "k", v: 2 } };
  const [open, sealed] = ["open", "sealed"].map((id) => fileOf(message(`mxc://server/${id}`, "audio", info)));
  expect(await (await fetch((await open.load())!)).text()).toBe("voice");
  void sealed.load();
  await expect.poll(() => sealed.loading).toBe(true);
  leaveChat();
  await dropMediaCache();
  await db.delete();
});

test("the cache keeps the type of a document for the application that opens it", async () => {
  const db = new ChatDatabase("PAnna");
  openMediaCache({ db });
  files.set("book", "words");
  await fileOf(message("mxc://server/book", "file", { type: "application/epub+zip" })).load();
  expect(await db.mediaCacheIndex.toArray()).toMatchObject([{ mime: "application/epub+zip" }]);
  leaveChat();
  await dropMediaCache();
  await db.delete();
});

test("a waiting download is cancelled when its message leaves the view", async () => {
  files.set("voice", "sound");
  let letThrough = () => {};
  open = new Promise((resolve) => (letThrough = resolve));
  const [a, b, c, passed, shown] = Array.from({ length: 5 }, () => fileOf(message("mxc://server/voice", "audio")));
  const leaving = [a, b, c, passed].map((file) => file.enterView());
  await expect.poll(() => requests.length).toBe(3);
  for (const leave of leaving) leave();
  shown.enterView();
  letThrough();
  await expect.poll(() => [a, b, c, shown].every(({ url }) => url)).toBe(true);
  expect([passed.url, passed.loading]).toEqual([undefined, false]);
  expect(new Set(requests)).toEqual(new Set([`${settings.matrixHost} voice`]));
});

test("a photo out of view is released after some minutes, and can be shown again", async () => {
  files.set("seen", photoOf(16));
  const photo = fileOf(message("mxc://server/seen", "image", { type: "image/jpeg" }));
  const scrollOn = photo.enterView();
  await photo.load();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  scrollOn();
  const closeViewer = photo.enterView();
  vi.advanceTimersByTime(600_000);
  expect(photo.url).toBeTruthy();
  closeViewer();
  vi.advanceTimersByTime(600_000);
  vi.useRealTimers();
  expect(photo.url).toBeUndefined();
  photo.enterView();
  await expect.poll(() => photo.preview).toBeTruthy();
});

test("files are only requested from home servers, whatever URL the sender gives, and without the token in the URL", async () => {
  await vault.set(accessTokenName(""), "secret");
  const open = async (url: string) => {
    const file = fileOf(message(url, "audio"));
    await file.load();
    return file.errorKind;
  };
  for (const id of ["a", "b"]) files.set(id, "sound");
  expect(await open("mxc://server/a")).toBeUndefined();
  expect(await open("https://earlier.example/_matrix/media/v3/download/server/b")).toBeUndefined();
  expect(await open(`https://${settings.matrixHost}.elsewhere.example/voice`)).toBe("missing");
  const signed = `https://${settings.matrixHost}/_matrix/client/v1/media/download/server`;
  expect(sent).toEqual(["a", "b"].map((id) => [`${signed}/${id}`, "Bearer secret"]));
});

function setOnline(isOnline: boolean): void {
  vi.spyOn(navigator, "onLine", "get").mockReturnValue(isOnline);
  dispatchEvent(new Event(isOnline ? "online" : "offline"));
}

test.each(["server", "device"])(
  "a download that failed offline is retried when the %s is back online",
  async (which) => {
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    vi.mocked(fetch).mockRejectedValue(new TypeError("Failed to fetch"));
    const chat = useChatStore();
    if (which === "device") chat.syncState = "SYNCING";
    const [seen, left] = ["voice", "song"].map((id) => fileOf(message(`mxc://server/${id}`, "audio")));
    seen.enterView();
    const leave = left.enterView();
    if (which === "device") setOnline(false);
    const errorsAfter11s = () => vi.advanceTimersByTimeAsync(11_000).then(() => [seen.errorKind, left.errorKind]);
    await expect.poll(errorsAfter11s).toEqual(["network", "network"]);
    leave();
    vi.useRealTimers();
    vi.mocked(fetch).mockImplementation(async () => new Response("sound"));
    if (which === "device") setOnline(true);
    else chat.syncState = "SYNCING";
    await expect.poll(() => seen.url).toBeTruthy();
    left.enterView();
    await expect.poll(() => left.url).toBeTruthy();
  },
);

test("a file missing at the server is requested once, and again if the user retries", async () => {
  const file = fileOf(message("mxc://server/late"));
  expect([await file.load(), file.errorKind, requests.length]).toEqual([undefined, "missing", 1]);
  files.set("late", "here");
  expect([await file.retry(), file.errorKind]).toEqual([file.url, undefined]);
});

test("a sent file keeps its URL, since it may be playing, until its tab or account is closed", async () => {
  const picked = URL.createObjectURL(new Blob(["picked"]));
  const unsent = { ...message(picked), id: "key", _key: "key", status: "sending" } as const;
  const file = fileOf(unsent);
  expect(file.url).toBe(picked);
  expect(fileOf({ ...unsent, id: "$sent", fileInfo: { ...unsent.fileInfo!, url: "mxc://server/sent" } })).toBe(file);
  expect([file.url, await file.load(), requests]).toEqual([picked, picked, []]);
  URL.revokeObjectURL(picked); // another tab had made it, and closes
  files.set("sent", "picked");
  const address = (await file.load())!;
  expect(await (await fetch(address)).text()).toBe("picked");
  leaveChat();
  await expect(fetch(address)).rejects.toThrow();
});
