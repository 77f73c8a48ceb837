/**
 * For browser tests of the list: a chat with the messages "Message 1", "Message 2" …, what the viewport shows of it, and what its user
 * does.
 */
import { afterEach, beforeEach, expect, vi } from "vitest";
import { page } from "vitest/browser";
import { incoming, PEER, ROOM } from "#entities/chat/db/testSetup";
import { MINUTE, openMessageList } from "./testList";

const START = Date.now() - 5000 * MINUTE;
export const idOf = (n: number) => `$${ROOM}${n}`;
/** When message `n` was sent: there is one each minute. */
export const timeOf = (n: number) => START + n * MINUTE;

export let opened: ReturnType<typeof openMessageList>;

/** Each test of the file begins with an empty chat on a visible page. */
export function useTestChat(): void {
  beforeEach(() => {
    opened = openMessageList();
    setPageVisibility("visible");
  });
  afterEach(async () => {
    await opened.end();
    vi.restoreAllMocks();
  });
}

export async function signOut(): Promise<void> {
  await opened.end();
  opened = openMessageList();
}

// The chat

export const fillChat = (count: number) => opened.fill(ROOM, count, START);
const syncRoom = (unreadCount?: number) =>
  opened.kit.rooms.bulkSyncRooms([{ id: ROOM, name: "Garden", membership: "join", unreadCount }]);
/**
 * A group whose first `read` messages were read on this device, with the given unread count. The line above the unread messages
 * has a lower one, since two of five messages are the user's own.
 */
export async function fillPartlyRead(count: number, read: number, unread = count - read): Promise<void> {
  await fillChat(count);
  await syncRoom();
  await opened.kit.rooms.markAsRead(ROOM, timeOf(read), unread);
}
/** A group with 100 messages that was never opened on this device. The server counts 40 of them as unread. */
export async function fillNeverRead(): Promise<void> {
  await fillChat(100);
  await syncRoom(40);
  await expect.poll(unreadCount).toBe(40);
}
/** The user has read all messages, and sees the newest one. None is missing before those that arrive next. */
export async function openReadChat(count = 100): Promise<void> {
  await fillPartlyRead(count, count);
  await openAt(count);
  await endComparison();
}

export const receive = (text: string, senderId = PEER) =>
  opened.kit.eventWriter.writeMessage(incoming({ content: text, senderId, eventId: `$${text}` }));
/** "Missed 1.", "Missed 2." …, for example. */
export async function receiveMany(text: string, count: number): Promise<void> {
  for (let n = 1; n <= count; n++) await receive(`${text} ${n}.`);
}
/** 20 messages arrive meanwhile. */
export async function hidePageForAWhile(): Promise<void> {
  setPageVisibility("hidden");
  await receiveMany("Meanwhile", 20);
  await expect.element(messageWith("Meanwhile 20.")).toBeInTheDocument();
  setPageVisibility("visible");
}

/** Messages of the other person that are sent now, to be stored later: "Burst 0.", "Burst 1." … */
export const burstOf = (count: number) => Array.from({ length: count }, (_, n) => incoming({ content: `Burst ${n}.` }));
/** Messages of the other person that follow message `n`, one each minute, to be stored later: "Missed 1.", "Missed 2." … */
export const messagesAfter = (n: number, count: number) =>
  Array.from({ length: count }, (_, i) => incoming({ content: `Missed ${i + 1}.`, timestamp: timeOf(n + i + 1) }));
export const store = (messages: ReturnType<typeof incoming>[]) => opened.kit.eventWriter.writeMessages(messages);
export const edit = (eventId: string, content: string) =>
  opened.kit.db.messages.where("eventId").equals(eventId).modify({ content });

/** As after the stored messages were compared with the server's: none is missing before those that arrive next. */
export const endComparison = () =>
  opened.kit.history.compareOnce(ROOM, () => opened.kit.history.endComparison(ROOM, Infinity));
/** Messages between these times are missing. A gap that has no end yet can't be loaded. */
export const addGap = (after: number, before = Infinity) =>
  opened.kit.history.changeGaps(ROOM, () => [before < Infinity ? { after, before, token: "gap" } : { after, before }]);
export const closeGap = () => opened.kit.history.changeGaps(ROOM, () => []);
/** Gaps stay until the test closes them. */
export function stopLoading(): void {
  vi.spyOn(opened.chat, "loadRoomMessages").mockResolvedValue();
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
}

export const unreadCount = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
/** The time of the newest message that counts as read. */
export const readUntil = async () => (await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs!;

// The user

export const openList = () => opened.chat.setActiveRoom(ROOM);
/** Opens the list, and waits until message `n` is in view. */
export async function openAt(n: number): Promise<void> {
  openList();
  await expect.poll(numbersInView).toContain(n);
}
/** Opens the list at a search result. */
export async function openAtResult(n: number): Promise<void> {
  opened.chat.openAtMessage(ROOM, idOf(n));
  await waitForFirstFrame();
  await expect.poll(numbersInView).toContain(n);
}
export const jumpTo = (n: number) => opened.list.value!.jumpTo(idOf(n));
/** As after sending. */
export const showNewest = () => opened.list.value!.showNewest();
export const newestButton = () => page.getByRole("button", { name: /Return to latest/ });
export function setPageVisibility(state: "visible" | "hidden"): void {
  vi.spyOn(document, "visibilityState", "get").mockReturnValue(state);
  document.dispatchEvent(new Event("visibilitychange"));
}

// The list

export const main = () => document.querySelector("main")!;
export const scroller = () => document.querySelector("[role=log]")!;
export const rows = () => [...scroller().querySelectorAll<HTMLElement>("[data-message-id]")];
export const isInView = (row: Element) => {
  const [view, { top, bottom }] = [scroller().getBoundingClientRect(), row.getBoundingClientRect()];
  return top < view.bottom && bottom > view.top;
};
/** The numbers of the messages in the viewport. */
export const numbersInView = () =>
  rows()
    .filter(isInView)
    .map((row) => Number(/Message (\d+)/.exec(row.textContent!)?.[1]));
export const unreadLine = (count: number) => page.getByRole("listitem").filter({ hasText: `${count} unread messages` });
export const messageWith = (text: string | RegExp) => page.getByRole("listitem").filter({ hasText: text });

// Time

export const waitForFirstFrame = () =>
  vi.waitUntil(() => document.querySelector("[role=log]:not(.hidden)"), { interval: 5, timeout: 9000 });

/** Runs `work` in the next frame, and reads when that frame has its final layout: earlier or later, every list seems to jump. */
export const inNextFrame = <T>(work: () => void, read: () => T) =>
  new Promise<T>((resolve) => {
    const probe = document.body.appendChild(document.createElement("i"));
    probe.style.cssText = "position: fixed; display: block; width: 1px; height: 1px";
    // made after the list's own observer, and so called after it
    const sizes = new ResizeObserver(() => {
      if (probe.offsetWidth === 1) return;
      sizes.disconnect();
      const result = read();
      setTimeout(() => {
        probe.remove();
        resolve(result);
      });
    });
    sizes.observe(probe);
    requestAnimationFrame(() =>
      requestAnimationFrame(() => {
        work();
        probe.style.width = "2px";
      }),
    );
  });
export const readInNextFrame = <T>(read: () => T) => inNextFrame(() => {}, read);
export const nextFrame = () => readInNextFrame(() => {});

/** Timers of this length never end. */
export function stopTimersOf(length: number): void {
  const { setTimeout } = window;
  const start = (run: () => void, ms?: number) => (ms === length ? 0 : setTimeout(run, ms));
  vi.spyOn(window, "setTimeout").mockImplementation(start as typeof setTimeout);
}

/** For what must not happen: `check` has to pass in every frame for two seconds, in which the list could load messages and scroll. */
export async function expectForAWhile(check: () => unknown): Promise<void> {
  for (const end = performance.now() + 2000; performance.now() < end;) await readInNextFrame(async () => check());
}
