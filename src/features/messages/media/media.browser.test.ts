import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { createApp, h, shallowRef, type App } from "vue";
import { cancel, retry } from "#entities/chat/actions/index";
import { leaveChat } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { sound } from "#features/playback/testSound";
import { loadCurrentTexts } from "#shared/i18n/index";
import { MediaBody, openMediaKey } from "./index";

vi.mock("#entities/chat/actions/index", () => ({ cancel: vi.fn(), removeMessages: vi.fn(), retry: vi.fn() }));

let app: App;
const opened = vi.fn();
let answer: () => Response;

async function pictureBlob(): Promise<Blob> {
  const canvas = new OffscreenCanvas(30, 20);
  canvas.getContext("2d")!.fillRect(0, 0, 30, 20);
  return await canvas.convertToBlob();
}

function show(details: Partial<DisplayMessage>, isOwn = false) {
  const shown = shallowRef<DisplayMessage>({
    id: `$${Math.random()}`,
    roomId: "!r",
    senderId: "Ben",
    content: "",
    timestamp: 1,
    status: "sent",
    type: "image",
    ...details,
  });
  shown.value._key ??= `srv_${shown.value.id}`;
  app = createApp(() => h(MediaBody, { message: shown.value, isOwn }));
  app.use(createPinia()).provide(openMediaKey, opened).mount(document.querySelector("main")!);
  return shown;
}

beforeEach(async () => {
  await loadCurrentTexts();
  vi.clearAllMocks();
  const real = fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (url, options) => {
    if (`${url as string}`.endsWith("/versions")) return Response.json({ versions: [] });
    return `${url as string}`.startsWith("https:") ? answer() : real(url, options);
  });
  document.body.replaceChildren(document.createElement("main"));
});
afterEach(() => {
  app.unmount();
  leaveChat();
  vi.restoreAllMocks();
});

const button = (name: string) => page.getByRole("button", { name });
const frameBox = () => document.querySelector("main")!.firstElementChild!.getBoundingClientRect().toJSON();
const file = { name: "lake.gif", type: "image/gif", size: 1536, url: "mxc://server/lake", w: 300, h: 200 };

test("a picture is loaded automatically without changing its size, and can be opened", async () => {
  const blob = await pictureBlob();
  const sent = Promise.withResolvers<void>();
  async function pull(controller: ReadableStreamDefaultController): Promise<void> {
    await sent.promise;
    controller.enqueue(new Uint8Array(await blob.arrayBuffer()));
    controller.close();
  }
  answer = () => new Response(new ReadableStream({ pull }));
  const { value: message } = show({ fileInfo: file });
  await expect.element(button("Cancel")).toBeVisible();
  const before = frameBox();
  sent.resolve();
  await button("Photo").click();
  expect(opened).toHaveBeenCalledExactlyOnceWith(message);
  expect(frameBox()).toEqual(before);
});

test("a picture that fails to load shows the reason, and loads on retry", async () => {
  answer = () => new Response("", { status: 404 });
  show({ fileInfo: file });
  await expect.element(page.getByRole("alert")).toHaveTextContent(/Couldn't download.*resend/);
  const blob = await pictureBlob();
  answer = () => new Response(blob);
  await button("Retry").click();
  await expect.element(button("Photo")).toBeVisible();
});

test("a video that cannot be played can still be saved", async () => {
  const respond = vi.fn(() => new Response(new Uint8Array(5000)));
  answer = respond;
  show({ type: "video", fileInfo: { ...file, type: "video/mp4" } });
  await expect.element(page.getByText("1.5 KB")).toBeVisible();
  expect(respond).not.toHaveBeenCalled();
  await button("Play video").click();
  await expect.element(page.getByRole("alert")).toHaveTextContent("Video format not supported");
  await expect.element(button("Retry")).not.toBeInTheDocument();
  await button("Download").click();
  await expect.element(button("Download")).toBeEnabled();
  expect(respond).toHaveBeenCalledOnce();
});

test("a video whose picture is unsupported shows an error, and a video file with only sound plays", async () => {
  answer = () => new Response(sound(0.5));
  const shown = show({ type: "video", fileInfo: { ...file, type: "video/mp4" } });
  await button("Play video").click();
  await expect.element(page.getByRole("alert")).toHaveTextContent("Video format not supported");
  expect(document.querySelector("video")!.paused).toBe(true);
  shown.value = { ...shown.value, id: "$sound", _key: "srv_$sound", fileInfo: { ...file, w: 0, h: 0 } };
  await button("Play video").click();
  await expect.poll(() => document.querySelector("video")?.ended).toBe(true);
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument();
});

test("an upload can be cancelled, and retried after a failure", async () => {
  const fileInfo = { ...file, url: URL.createObjectURL(await pictureBlob()) };
  const shown = show({ id: "key", _key: "key", status: "sending", uploadProgress: 40, fileInfo }, true);
  await expect.element(page.getByRole("progressbar")).toHaveAttribute("aria-valuenow", "40");
  await button("Cancel").click();
  expect(cancel).toHaveBeenCalledExactlyOnceWith(shown.value);
  shown.value = { ...shown.value, status: "failed" };
  await button("Retry").click();
  expect(retry).toHaveBeenCalledExactlyOnceWith(shown.value);
});
