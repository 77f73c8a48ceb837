import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { defineComponent, h } from "vue";
import { incoming, ROOM } from "#entities/chat/db/testSetup";
import type { ChatStore } from "#entities/chat/store/index";
import type { FileInfo, MessageType } from "#entities/chat/types";
import { useVoiceNotes } from "#features/playback/index";
import { firefoxSound, sound } from "#features/playback/testSound";
import { openConversation, rowWith } from "../testConversation";

const files = new Map<string, BlobPart>();
let requests: string[];
let chat: ChatStore;
let end: () => Promise<void>;

/** Plays voice messages, as the chat window does. */
const VoiceNotes = defineComponent(() => {
  useVoiceNotes();
  return () => null;
});

beforeEach(async () => {
  await page.viewport(800, 900);
  requests = [];
  const real = fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (url, options) => {
    if (!`${url as string}`.startsWith("https:")) return real(url, options);
    const id = new URL(url as string).pathname.split("/").at(-1)!;
    if (id === "versions") return Response.json({ versions: [] });
    requests.push(id);
    return new Response(files.get(id));
  });
  ({ chat, end } = await openConversation(() => h(VoiceNotes)));
});
afterEach(async () => {
  await end();
  vi.restoreAllMocks();
});

async function film(ms: number): Promise<Blob> {
  const canvas = document.createElement("canvas");
  const context = canvas.getContext("2d")!;
  const drawing = setInterval(() => {
    context.fillStyle = `hsl(${performance.now() / 10} 60% 50%)`;
    context.fillRect(0, 0, 300, 150);
  }, 50);
  const recorder = new MediaRecorder(canvas.captureStream(20), { mimeType: "video/webm" });
  const data = new Promise<Blob>((resolve) => (recorder.ondataavailable = ({ data: blob }) => resolve(blob)));
  recorder.start();
  setTimeout(() => recorder.stop(), ms);
  return await data.finally(() => clearInterval(drawing));
}

async function receive(
  id: string,
  bytes: BlobPart,
  duration: number,
  type: MessageType = "audio",
  mime = type === "audio" ? "audio/wav" : "video/webm",
): Promise<void> {
  files.set(id, bytes);
  const fileInfo: FileInfo = { name: id, type: mime, size: 9, url: `mxc://server/${id}`, duration };
  await chat.getDbKit().eventWriter.writeMessage(incoming({ eventId: `$${id}`, type, content: id, fileInfo }));
}

const row = (length: string) => rowWith(length);
const button = (length: string, name: string) => row(length).getByRole("button", { name, exact: true });
const unheard = (length: string) => row(length).getByRole("img", { name: "Not played yet" });

test("after a voice message, the next unheard one plays at the same speed", async () => {
  await receive("first", sound(50), 50);
  await receive("heard", sound(3), 3);
  await chat.getDbKit().listened.markListened("$heard");
  await receive("next", sound(40), 40);
  await expect.element(unheard("0:50")).toBeVisible();
  const play = vi.spyOn(HTMLMediaElement.prototype, "play");

  await button("0:50", "Play").click();
  await expect.element(button("0:50", "Pause")).toBeVisible();
  await expect.element(unheard("0:50")).not.toBeInTheDocument();
  await button("0:50", "1x").click();
  const element = play.mock.contexts.at(-1) as HTMLAudioElement;
  element.currentTime = 50; // its end

  await expect.element(button("0:40", "Pause")).toBeVisible();
  await expect.element(button("0:40", "1.5x")).toBeVisible();
  expect(element.playbackRate).toBe(1.5);
  await expect.element(button("0:50", "Play")).toBeVisible();
  await expect.element(unheard("0:03")).not.toBeInTheDocument();

  await button("0:40", "Pause").click();
  const slider = row("0:40").getByRole("slider");
  await slider.click(); // in its middle
  expect(element.currentTime).toBeCloseTo(20, 0);
  await userEvent.keyboard("{ArrowRight}");
  expect(element.currentTime).toBeCloseTo(25, 0);

  await button("0:40", "Play").click();
  chat.setActiveRoom(null);
  await expect.poll(() => element.paused).toBe(true);
});

test("a voice message recorded in Firefox can be replayed and seeked", async () => {
  // long enough not to end by itself on a busy machine
  await receive("firefox", firefoxSound(100), 100, "audio", "audio/webm");
  const play = vi.spyOn(HTMLMediaElement.prototype, "play");
  await button("1:40", "Play").click();
  await expect.element(button("1:40", "Pause")).toBeVisible();
  const element = play.mock.contexts.at(-1) as HTMLAudioElement;
  const slider = row("1:40").getByRole("slider");
  await slider.click(); // in its middle
  await expect.poll(() => element.currentTime).toBeGreaterThan(50.1);
  await slider.click({ position: { x: 195, y: 10 } });
  await expect.element(button("1:40", "Play")).toBeVisible();
  await button("1:40", "Play").click();
  await expect.poll(() => element.currentTime).toBeLessThan(50);
  await expect.poll(() => element.currentTime).toBeGreaterThan(0.1);
});

test("deleting a voice message stops its playback", async () => {
  await receive("regretted", sound(50), 50);
  const play = vi.spyOn(HTMLMediaElement.prototype, "play");
  await button("0:50", "Play").click();
  await expect.element(button("0:50", "Pause")).toBeVisible();
  await chat.getDbKit().eventWriter.delete(ROOM, "$regretted");
  await expect.poll(() => (play.mock.contexts.at(-1) as HTMLAudioElement).paused).toBe(true);
});

test("a round video plays muted until it is tapped, and only one recording has sound at a time", async () => {
  const play = vi.spyOn(HTMLMediaElement.prototype, "play");
  await receive("note", sound(30), 30);
  await button("0:30", "Play").click();
  await expect.element(button("0:30", "Pause")).toBeVisible();
  const note = play.mock.contexts[0] as HTMLAudioElement;

  // iPhones load only the metadata before the user starts a video
  const suppress = (event: Event) => (event.target as HTMLVideoElement).paused && event.stopPropagation();
  for (const name of ["loadeddata", "canplay"]) document.addEventListener(name, suppress, { capture: true });
  await receive("circle", await film(1500), 12, "videoCircle");
  const circle = page.getByRole("group", { name: "Video message" });
  await circle.getByRole("button", { name: "Turn on the sound" }).click();
  await expect.element(button("0:30", "Play")).toBeVisible();
  expect(note.paused).toBe(true);
  await expect.element(circle.getByRole("button", { name: "Pause" })).toBeVisible();
  await button("0:30", "Play").click();
  await expect.element(circle.getByRole("button", { name: "Play" })).toBeVisible();
});

test("a recording that can't be played shows an error, is not downloaded again and can be saved", async () => {
  await receive("broken", new Uint8Array(5000), 7);
  await button("0:07", "Play").click();
  await expect.element(row("0:07").getByRole("alert")).toHaveTextContent("Sound format not supported");
  await expect.element(button("0:07", "Retry")).not.toBeInTheDocument();
  await expect.element(button("0:07", "Download")).toBeVisible();
  await button("0:07", "Play").click();
  expect(requests).toEqual(["broken"]);
});
