import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { h } from "vue";
import { ROOM } from "#entities/chat/db/testSetup";
import { keepOnlyDraftsOf, useDraftsOf } from "#entities/chat/drafts/index";
import type { ChatStore } from "#entities/chat/store/index";
import { useCallStore } from "#features/calls/index";
import { openConversation, roomOf, rowWith } from "#features/messages/testConversation";
import { kind } from "#features/recording/recordings";
import MessageComposer from "./MessageComposer.vue";
import { clearSendError } from "./sendError";

const OTHER = "!other:test";
let chat: ChatStore;
let end: () => Promise<void>;
let streams: MediaStream[];
let ready: MediaStream;
const capture = MediaDevices.prototype.getUserMedia;

beforeEach(async () => {
  await page.viewport(1000, 700);
  streams = [];
  kind.value = "voice";
  ready = await capture.call(navigator.mediaDevices, { audio: true }); // a slow permission changes what the button does
  answerWith(async (constraints) =>
    constraints?.video ? capture.call(navigator.mediaDevices, constraints) : ready.clone(),
  );
  ({ chat, end } = await openConversation((store) => h(MessageComposer, { roomId: store.activeRoomId! })));
  chat.addRoom(roomOf(OTHER, "Others"));
  keepOnlyDraftsOf([]);
  useDraftsOf("PMe");
  await expect.element(rowWith("Booked")).toBeVisible(); // from here on the layout is stable
});
afterEach(async () => {
  ready.getTracks().forEach((track) => track.stop());
  await end();
  clearSendError(); // else the next test begins with its banner, which moves the button when it goes away
  vi.restoreAllMocks();
});

function answerWith(answer: typeof capture): void {
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockImplementation(async (constraints) => {
    const stream = await answer(constraints);
    streams.push(stream);
    return stream;
  });
}

const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const microphone = button("Record a voice message");
const time = page.getByRole("timer");
const hasRecorded = (seconds: number) =>
  expect.poll(() => Number(time.element().textContent!.split(":")[1])).toBeGreaterThanOrEqual(seconds);
const isOff = () => streams.every((stream) => stream.getTracks().every(({ readyState }) => readyState === "ended"));
const sent = async (room = ROOM) =>
  (await chat.getDbKit().messages.getMessages(room, 9)).filter(({ fileInfo }) => fileInfo).map((row) => row.fileInfo!);

type Mouse = "mousePressed" | "mouseMoved" | "mouseReleased";
/** Coordinates are relative to the middle of the button. */
async function mouse(type: Mouse, x = 0, y = 0): Promise<void> {
  const position = { x: start.x + x, y: start.y + y };
  const buttons = type === "mouseReleased" ? 0 : 1;
  const press = { button: "left", buttons, force: buttons / 2, clickCount: 1 } as const;
  await cdp().send("Input.dispatchMouseEvent", { type, ...position, ...press });
}
let start = { x: 0, y: 0 };
async function hold(): Promise<void> {
  await expect.element(microphone).toBeVisible();
  const { left, top, width } = microphone.element().getBoundingClientRect();
  start = { x: left + width / 2, y: top + width / 2 };
  await mouse("mousePressed");
  await expect.element(time).toBeVisible();
}

test("holding the button records, and releasing it sends", async () => {
  await hold();
  await expect.element(page.getByText("Slide to cancel")).toBeVisible();
  await hasRecorded(2);
  await mouse("mouseReleased");
  await expect.poll(sent).toHaveLength(1);
  expect(isOff()).toBe(true);
  const [{ name, type, duration, waveform }] = await sent();
  expect(name).toMatch(/^voice_\d+\.webm$/);
  expect(type).toContain("audio/webm");
  expect(duration).toBeGreaterThanOrEqual(2);
  expect(Math.max(...waveform!)).toBeGreaterThan(0);
  await expect.element(page.getByRole("textbox")).toBeVisible();
});

test("sliding left discards the recording, also after sliding back; sliding up keeps recording after the release", async () => {
  await hold();
  await mouse("mouseMoved", -140);
  await mouse("mouseMoved", -10);
  await hasRecorded(1);
  await mouse("mouseReleased");
  await expect.element(time).not.toBeInTheDocument();
  expect(isOff()).toBe(true);

  await hold();
  await mouse("mouseMoved", 0, -90);
  await mouse("mouseReleased");
  await button("Stop and preview").click();
  await expect.element(button("Discard")).toBeVisible();
  expect(isOff()).toBe(true);
  const play = HTMLMediaElement.prototype.play;
  vi.spyOn(HTMLMediaElement.prototype, "play").mockImplementation(function (this: HTMLMediaElement) {
    this.loop = true; // else the short sound could end before the check
    return play.call(this);
  });
  await button("Play").last().click();
  await expect.element(button("Pause")).toBeVisible();
  expect(await sent()).toEqual([]);
  await button("Send").click(); // there is no minimum length here
  await expect.poll(sent).toHaveLength(1);
  await expect.element(microphone).toBeVisible();
});

test("a round video can be recorded by keyboard, stays with its room and account, and ends after a minute", async () => {
  (microphone.element() as HTMLElement).focus();
  await userEvent.keyboard("{Tab}{Enter}{Shift>}{Tab}{/Shift}");
  await expect.element(button("Record a video message")).toHaveFocus();
  await page.getByRole("textbox").fill("a letter");
  await page.getByRole("textbox").fill("");
  (button("Record a video message").element() as HTMLElement).focus();
  await userEvent.keyboard(" ");
  await hasRecorded(1);

  chat.setActiveRoom(OTHER);
  await expect.element(time).not.toBeInTheDocument();
  expect(isOff()).toBe(true);
  await expect.element(button("Discard")).not.toBeInTheDocument();
  chat.setActiveRoom(ROOM);
  await expect.element(button("Discard")).toBeVisible();
  useDraftsOf("PAnna"); // another account in the same room
  await expect.element(button("Discard")).not.toBeInTheDocument();
  useDraftsOf("PMe");
  await button("Discard").click();

  (button("Record a video message").element() as HTMLElement).focus();
  await userEvent.keyboard("{Enter}");
  await hasRecorded(1);
  const now = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => now() + 59_000);
  await expect.poll(sent).toMatchObject([{ videoNote: true, duration: 60 }]);
  expect([await sent(OTHER), isOff()]).toEqual([[], true]);
});

test("a click by a screen reader starts a recording that continues without holding", async () => {
  const press = (type: string) =>
    microphone.element().dispatchEvent(new PointerEvent(type, { bubbles: true, isPrimary: true, detail: 1 }));
  for (const types of [["click"], ["pointerdown", "pointerup", "click"]]) {
    types.forEach(press);
    await button("Cancel").click();
  }
});

test.each([
  ["NotAllowedError", "No access to the microphone"],
  ["NotFoundError", "No access to the microphone"],
])("%s shows an error", async (name, text) => {
  answerWith(() => Promise.reject(new DOMException("", name)));
  (microphone.element() as HTMLElement).focus();
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("alert")).toHaveTextContent(text);
  await expect.element(microphone).toBeVisible();
});

test("unplugging the microphone ends the recording and keeps it", async () => {
  await hold();
  await hasRecorded(1);
  for (const track of streams[0].getTracks()) track.stop();
  await expect.element(page.getByRole("alert")).toHaveTextContent("The microphone was disconnected"); // goes away soon
  await expect.element(button("Discard")).toBeVisible();
  await mouse("mouseReleased");
  await expect.element(button("Discard")).toBeVisible();
});

test("an incoming call does not stop a recording; answering the call ends and keeps it", async () => {
  (microphone.element() as HTMLElement).focus();
  await userEvent.keyboard("{Enter}");
  await hasRecorded(1);
  const call = useCallStore();
  const peer = { peerId: "@ben:test", peerAddress: "ben", peerName: "Ben" };
  call.setActiveCall({ callId: "1", roomId: OTHER, ...peer, type: "voice", direction: "incoming", status: "incoming" });
  await hasRecorded(2);
  call.updateStatus("connecting");
  await expect.element(button("Discard")).toBeVisible();
  expect(isOff()).toBe(true);
});

test("a recording continues when the system cancels the touch; when the button is hidden, it ends and is kept", async () => {
  const { left, top } = microphone.element().getBoundingClientRect();
  const touch = (type: "touchStart" | "touchCancel", touchPoints: { x: number; y: number }[]) =>
    cdp().send("Input.dispatchTouchEvent", { type, touchPoints });
  await touch("touchStart", [{ x: left + 20, y: top + 20 }]);
  await expect.element(page.getByText("Slide to cancel")).toBeVisible();
  await touch("touchCancel", []);
  await expect.element(button("Cancel")).toBeVisible();
  expect(isOff()).toBe(false);

  const main = document.querySelector("main")!;
  main.hidden = true;
  await expect.poll(isOff).toBe(true);
  main.hidden = false;
  await button("Discard").click();
});

test("a microphone is turned off if it starts after the release, unless the browser had asked for permission", async () => {
  const now = performance.now.bind(performance);
  for (const [delay, isKept] of [
    [200, false],
    [900, true],
  ] as const) {
    const answer = Promise.withResolvers<void>();
    answerWith(async () => {
      await answer.promise;
      return ready.clone();
    });
    const clock = vi.spyOn(performance, "now").mockReturnValue(0);
    const { left, top, width } = microphone.element().getBoundingClientRect();
    start = { x: left + width / 2, y: top + width / 2 };
    await mouse("mousePressed");
    await expect.poll(() => vi.mocked(navigator.mediaDevices.getUserMedia).mock.calls.length).toBeGreaterThan(0);
    await mouse("mouseReleased");
    clock.mockReturnValue(delay);
    answer.resolve();
    await expect.poll(() => streams.length).toBeGreaterThan(0);
    clock.mockImplementation(now);
    if (isKept) await expect.element(button("Cancel")).toBeVisible();
    await expect.poll(isOff).toBe(!isKept);
    streams = [];
    vi.mocked(navigator.mediaDevices.getUserMedia).mockClear();
  }
  await button("Cancel").click();
});
