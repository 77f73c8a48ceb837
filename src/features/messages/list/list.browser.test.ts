import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { cdp, page } from "vitest/browser";
import { effectScope, nextTick, ref } from "vue";
import { incoming, ME, PEER, ROOM } from "#entities/chat/db/testSetup";
import { hexEncodeName } from "#entities/platform/hexName";
import { usePageCover } from "#shared/lib/page/pageCover";
import { MINUTE, openMessageList } from "./testList";

const START = Date.now() - 5000 * MINUTE;
const idOf = (n: number) => `$${ROOM}${n}`;
/** When message `n` was sent: there is one each minute. */
const timeOf = (n: number) => START + n * MINUTE;

let opened: ReturnType<typeof openMessageList>;

beforeEach(() => {
  opened = openMessageList();
  setPageVisibility("visible");
});
afterEach(async () => {
  await opened.end();
  vi.restoreAllMocks();
});

// The chat: its messages are "Message 1", "Message 2" …

const fillChat = (count: number) => opened.fill(ROOM, count, START);
/**
 * A group whose first `read` messages were read on this device, with the given unread count. The line above the unread messages
 * has a lower one, since two of five messages are the user's own.
 */
async function fillPartlyRead(count: number, read: number, unread = count - read) {
  await fillChat(count);
  await opened.kit.rooms.bulkSyncRooms([{ id: ROOM, name: "Garden", membership: "join" }]);
  await opened.kit.rooms.markAsRead(ROOM, timeOf(read), unread);
}
const receive = (text: string, senderId = PEER) =>
  opened.kit.eventWriter.writeMessage(incoming({ content: text, senderId, eventId: `$${text}` }));
/** `count` messages of the other person that follow message `n`, one each minute, to be stored later. */
const messagesAfter = (n: number, count: number) =>
  Array.from({ length: count }, (_, i) => incoming({ content: `Missed ${i + 1}.`, timestamp: timeOf(n + i + 1) }));
const store = (messages: ReturnType<typeof incoming>[]) => opened.kit.eventWriter.writeMessages(messages);
/** As after the stored messages were compared with the client's: none is missing before those that arrive next. */
const endComparison = () =>
  opened.kit.history.compareOnce(ROOM, () => opened.kit.history.endComparison(ROOM, Infinity));
/** Messages between these times are missing. A gap that has no end yet can't be loaded. */
const addGap = (after: number, before = Infinity) =>
  opened.kit.history.changeGaps(ROOM, () => [before < Infinity ? { after, before, token: "gap" } : { after, before }]);
const closeGap = () => opened.kit.history.changeGaps(ROOM, () => []);
const edit = (eventId: string, content: string) =>
  opened.kit.db.messages.where("eventId").equals(eventId).modify({ content });

const unreadCount = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
/** The time of the newest message that counts as read. */
const readUntil = async () => (await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs!;

// The list

const openList = () => opened.chat.setActiveRoom(ROOM);
/** Opens the list, and waits until message `n` is in view. */
async function openAt(n: number): Promise<void> {
  openList();
  await expect.poll(numbersInView).toContain(n);
}
const waitForFirstFrame = () =>
  vi.waitUntil(() => document.querySelector("[role=log]:not(.hidden)"), { interval: 5, timeout: 9000 });
/** As after sending, and as the button to the newest message does. */
const showNewest = () => opened.list.value!.showNewest();
function setPageVisibility(state: "visible" | "hidden"): void {
  vi.spyOn(document, "visibilityState", "get").mockReturnValue(state);
  document.dispatchEvent(new Event("visibilitychange"));
}

const main = () => document.querySelector("main")!;
const scroller = () => document.querySelector("[role=log]")!;
const rows = () => [...scroller().querySelectorAll<HTMLElement>("[data-message-id]")];
const middleOf = (element: Element) => {
  const { top, height } = element.getBoundingClientRect();
  return top + height / 2;
};
const isInView = (row: Element) => {
  const [view, { top, bottom }] = [scroller().getBoundingClientRect(), row.getBoundingClientRect()];
  return top < view.bottom && bottom > view.top;
};
/** The numbers of the messages in the viewport. */
const numbersInView = () =>
  rows()
    .filter(isInView)
    .map((row) => Number(/Message (\d+)/.exec(row.textContent!)?.[1]));
const unreadLine = (count: number) => page.getByRole("listitem").filter({ hasText: `${count} unread messages` });
const messageWith = (text: string | RegExp) => page.getByRole("listitem").filter({ hasText: text });
const newestButton = () => page.getByRole("button", { name: /Return to latest/ });

/** Scrolls down a little, and returns how many messages are unread. */
function scrollOn(): number | undefined {
  scroller().scrollTop += 300;
  return unreadCount();
}

/** Runs `work` in the next frame, and reads when that frame has its final layout: earlier or later, every list seems to jump. */
const inNextFrame = <T>(work: () => void, read: () => T) =>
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

const readInNextFrame = <T>(read: () => T) => inNextFrame(() => {}, read);
const nextFrame = () => readInNextFrame(() => {});

/**
 * Scrolls by `step` pixels in each frame, and calls `meanwhile` with the number of the frame. Returns the largest distance
 * between the row in the middle and its expected position.
 */
async function largestJump(
  frames: number,
  step: number,
  meanwhile: (frame: number) => unknown = () => {},
): Promise<number> {
  const positionOf = (row: Element) => row.getBoundingClientRect().top - scroller().getBoundingClientRect().bottom;
  const middleRow = () => {
    // the only row that keeps its position when the width changes and texts wrap differently
    const row = rows().find((one) => one.getBoundingClientRect().bottom > middleOf(scroller())) ?? rows().at(-1)!;
    return { row, top: positionOf(row) };
  };
  let largest = 0;
  let painted = await readInNextFrame(middleRow);
  for (let frame = 0; frame < frames; frame++) {
    let scrolled = 0; // less than a step where the next page is still to come
    const scroll = () => {
      const before = scroller().scrollTop;
      scroller().scrollTop += step;
      scrolled = scroller().scrollTop - before;
      void meanwhile(frame);
    };
    const { row, top } = painted;
    const jump = await inNextFrame(scroll, () => {
      painted = middleRow();
      return row.isConnected ? Math.abs(positionOf(row) - top + scrolled) : 0;
    });
    largest = Math.max(largest, jump);
  }
  return largest;
}

test("opens at the newest message and follows new ones", async () => {
  await fillChat(500);
  await openAt(500);
  await receive("And one more");
  await expect.element(messageWith("And one more")).toBeInViewport();

  document.documentElement.style.setProperty("--emoji-picker-height", "300px");
  const roomBelow = () =>
    scroller().getBoundingClientRect().bottom - messageWith("And one more").element().getBoundingClientRect().bottom;
  await expect.poll(roomBelow).toBeGreaterThan(300);
  document.documentElement.style.removeProperty("--emoji-picker-height");
  await expect.poll(roomBelow).toBeLessThan(100);
});

test("after a change of the time zone, all messages show the new local times and days", async () => {
  const setTimeZone = (timezoneId: string) => cdp().send("Emulation.setTimezoneOverride", { timezoneId });
  const days = () => scroller().textContent!.match(/Jan \d/g);
  await setTimeZone("Europe/Berlin");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  await opened.fill(ROOM, 2, Date.UTC(2026, 0, 1, 22, 58));
  openList();
  await expect.element(messageWith("Message 1")).toHaveTextContent("11:59 PM");
  expect(days()).toEqual(["Jan 1", "Jan 2"]);
  await setTimeZone("Asia/Tokyo");
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await expect.element(messageWith("Message 1")).toHaveTextContent("7:59 AM");
  expect(days()).toEqual(["Jan 2"]);
  await setTimeZone(""); // ends the override
});

test("a screen reader announces each new message of others once, and no older ones", async () => {
  await fillChat(500);
  await openAt(500);
  const announced: string[] = [];
  const isAnnounced = ({ parentElement }: Node) => {
    const region = parentElement?.closest("[aria-live], [role=status]");
    return !!region && region.ariaLive !== "off";
  };
  const listener = new MutationObserver((changes) => {
    for (const { addedNodes } of changes)
      for (const node of addedNodes) if (isAnnounced(node) && node.textContent) announced.push(node.textContent);
  });
  listener.observe(main(), { childList: true, characterData: true, subtree: true });
  const scrollUp = () => {
    scroller().scrollTop = 0;
    return rows().length;
  };
  await expect.poll(scrollUp).toBeGreaterThan(50);
  const scrollDown = () => {
    scroller().scrollTop = scroller().scrollHeight;
    return numbersInView().at(-1);
  };
  await expect.poll(scrollDown).toBe(500); // older messages may still be on their way
  await nextFrame();
  await receive("Mine", ME);
  await Promise.all([receive("One"), receive("Two")]);
  await edit("$One", "One!");
  await expect.element(messageWith("One!")).toBeInViewport();
  await opened.kit.db.messages.where("eventId").equals("$Mine").modify({ status: "failed" });
  const texts = [/: One$/, /: Two$/, /^Not sent: Mine$/];
  await expect.poll(() => announced.sort()).toEqual(texts.map((text) => expect.stringMatching(text)));
  listener.disconnect();
});

test("one line stands for all unreadable messages from before joining, and later messages stay in the list", async () => {
  await fillChat(410);
  const { chat, kit } = opened;
  const joinedAt = timeOf(400.5);
  const fileFor = (address: string) => {
    const keys = btoa(JSON.stringify({ [hexEncodeName(address)]: {} }));
    return { name: "", type: "image/png", size: 1, url: "mxc://here/1", secrets: { block: 1, keys, v: 2 } };
  };
  await kit.db.messages
    .filter(({ timestamp }) => timestamp < joinedAt)
    .modify((row) => {
      if (row.senderId === ME) row.decryptionStatus = "failed";
      else row.fileInfo = fileFor("somebody");
    });
  await chat.addRoom({ id: ROOM, name: "Lake house", isGroup: true, joinedAt });
  openList();
  await expect.element(page.getByText("Messages from before you joined can't be read")).toBeInTheDocument();
  await expect.poll(() => chat.timeline.messages.length).toBeGreaterThan(150);
  const loadOlder = vi.spyOn(chat.timeline, "loadOlder");
  await nextFrame();
  expect(loadOlder).not.toHaveBeenCalled();
  expect(rows()).toHaveLength(10);
  expect(numbersInView().at(-1)).toBe(410);
  loadOlder.mockRestore();

  await kit.db.messages
    .filter(({ timestamp }) => timestamp <= timeOf(40))
    .modify({ decryptionStatus: "ok", fileInfo: fileFor(ME) });
  const turnWheel = (deltaY: number) => () => {
    scroller().dispatchEvent(new WheelEvent("wheel", { deltaY }));
    return numbersInView();
  };
  await expect.poll(turnWheel(-100)).toContain(40);
  await expect.poll(turnWheel(100)).toContain(410);
});

test("keeps following the newest messages when a gap is found before them", async () => {
  await fillChat(100);
  await openAt(100);
  // has no effect, as when the next burst arrives before it ends
  vi.spyOn(opened.chat.timeline, "showNewest").mockImplementationOnce(nextFrame);
  await addGap(timeOf(80), timeOf(95));
  await expect.poll(() => [rows()[0]?.dataset.messageId, numbersInView().at(-1)]).toEqual([idOf(95), 100]);
});

test("a new message appears at once also when the list is full", async () => {
  await fillPartlyRead(400, 400);
  await openAt(400);
  await endComparison();
  while (rows().length < 290) await opened.chat.timeline.loadOlder();
  await store(Array.from({ length: 10 }, () => incoming()));
  await expect.poll(() => rows().length).toBe(300);
  const start = performance.now();
  await receive("One more");
  await expect.element(messageWith("One more")).toBeInViewport();
  expect(performance.now() - start).toBeLessThan(3000);
});

test("messages behind a gap count as read only after those in the gap were loaded and shown", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  const burst = Array.from({ length: 30 }, (_, n) => incoming({ content: `Burst ${n}.` }));
  await addGap(burst[5].timestamp, burst[26].timestamp);
  await store([...burst.slice(0, 6), ...burst.slice(26)]);
  await expect.element(messageWith("Burst 5.")).toBeInViewport();
  await expect.poll(readUntil).toBe(burst[5].timestamp);
  await store(burst.slice(6, 26));
  await closeGap();
  await expect.element(messageWith("Burst 6.")).toBeInViewport();
  await expect.poll(readUntil).toBeGreaterThan(burst[6].timestamp);
  expect(await readUntil()).toBeLessThan(burst[29].timestamp);
});

test("messages before a gap that were shown are read once it is filled, also if the user has gone on", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  const burst = Array.from({ length: 60 }, (_, n) => incoming({ content: `Burst ${n}.` }));
  await addGap(timeOf(100));
  await store([...burst.slice(0, 6), ...burst.slice(26)]);
  await expect.element(messageWith("Burst 5.")).toBeInViewport();
  await new Promise((resolve) => setTimeout(resolve, 200)); // until they count as seen
  scroller().scrollTop += 700;
  await expect.element(messageWith("Burst 5.")).not.toBeInViewport();
  await store(burst.slice(6, 26));
  await closeGap();
  await expect.poll(readUntil).toBeGreaterThanOrEqual(burst[5].timestamp);
  expect(await readUntil()).toBeLessThan(burst[6].timestamp);
});

test("stops at the first message of a burst that doesn't fit into the viewport", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  await Promise.all(Array.from({ length: 60 }, (_, i) => receive(`Burst ${i + 1}.`)));
  await expect.element(messageWith("Burst 60.")).toBeInTheDocument();
  await expect.element(messageWith("Burst 1.")).toBeInViewport();
  expect(messageWith("Burst 60.").element().getBoundingClientRect().top).toBeGreaterThan(600);
});

test("after an answer to a text longer than the viewport, the list follows new messages", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  for (const n of [1, 2]) {
    await receive(`Long ${n}. ${"Words. ".repeat(500)}`);
    await expect.poll(() => scroller().scrollHeight - scroller().scrollTop).toBeGreaterThan(700);
    await receive(`Answer ${n}`, ME);
    await showNewest();
    await expect.element(messageWith(`Answer ${n}`)).toBeInViewport();
    await receive(`Reply ${n}`);
    await expect.element(messageWith(`Reply ${n}`)).toBeInViewport();
  }
});

test("a text that is a little longer than the viewport stays in place when the next message arrives", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  await receive(`Long. ${"Words. ".repeat(150)}`);
  const text = messageWith(/^Long\./);
  await expect.poll(() => text.element().getBoundingClientRect().height).toBeGreaterThan(600);
  await expect.poll(unreadCount).toBe(0);
  await new Promise((resolve) => setTimeout(resolve, 600)); // the list takes it for read
  const { top, bottom } = text.element().getBoundingClientRect();
  expect(bottom).toBeLessThan(900);
  await receive("Reply");
  await expect.element(messageWith("Reply")).toBeInTheDocument();
  await nextFrame();
  expect(text.element().getBoundingClientRect().top).toBe(top);
});

test("the first unread message stays at the top while messages around it grow", async () => {
  await fillPartlyRead(200, 100);
  openList();
  await expect.element(unreadLine(60)).toBeInViewport();
  const topOfLine = () => unreadLine(60).element().getBoundingClientRect().top;
  const top = topOfLine();
  for (const n of [102, 103, 98]) {
    const height = scroller().scrollHeight;
    await edit(idOf(n), "Grown. ".repeat(100));
    await expect.poll(() => scroller().scrollHeight).toBeGreaterThan(height);
    expect(Math.abs(topOfLine() - top)).toBeLessThanOrEqual(1);
  }
});

test("the list stays in place when the first unread message is deleted", async () => {
  await fillPartlyRead(200, 100);
  openList();
  await expect.element(unreadLine(60)).toBeInViewport();
  await expect.poll(readUntil).toBeGreaterThan(timeOf(102));
  await new Promise((resolve) => setTimeout(resolve, 600)); // until the messages in the viewport could be read
  await opened.kit.db.messages.where("eventId").equals(idOf(102)).delete();
  await expect.element(messageWith(/^Message 102\./)).not.toBeInTheDocument();
  await nextFrame();
  expect(numbersInView()).toContain(103);
});

test("shown messages stay until newer ones are stored", async () => {
  await fillChat(100);
  await openAt(100);
  const loading = vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  await addGap(timeOf(100), timeOf(200));
  await expect.poll(() => loading.mock.calls.length).toBeGreaterThan(0);
  expect(numbersInView().at(-1)).toBe(100);
  await receive("News");
  await expect.element(messageWith("News")).toBeInViewport();
  expect(rows()).toHaveLength(1);
});

test("a gap before the newest message does not empty the viewport", async () => {
  await fillChat(100);
  await openAt(100);
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  const realSetTimeout = setTimeout;
  /** The grace period of one second never ends. */
  const withoutGrace = (run: () => void, ms?: number) => (ms === 1000 ? 0 : realSetTimeout(run, ms));
  vi.spyOn(window, "setTimeout").mockImplementation(withoutGrace as typeof setTimeout);
  await addGap(timeOf(100), timeOf(200));
  await receive("News");
  await expect.poll(() => opened.chat.timeline.messages.length).toBe(1);
  await nextFrame();
  expect(numbersInView().at(-1)).toBe(100);
  await closeGap();
  await expect.element(messageWith("News")).toBeInViewport();
  expect(rows().length).toBeGreaterThan(20);
});

test("the scroll position is kept in every frame while messages load, arrive, grow and wrap", async () => {
  await fillChat(1000);
  await openAt(1000);
  expect(await largestJump(200, -120)).toBeLessThanOrEqual(1);
  expect(rows().length).toBeLessThanOrEqual(300);
  expect(await largestJump(20, 0, (n) => receive(`News ${n}`))).toBeLessThanOrEqual(1);

  const top = scroller().getBoundingClientRect().top;
  const above = rows().filter((row) => row.getBoundingClientRect().bottom < top);
  const grow = (n: number) => edit(above[n].dataset.messageId!, `Grown. ${"More words than before. ".repeat(40)}`);
  expect(await largestJump(Math.min(20, above.length), 0, grow)).toBeLessThanOrEqual(1);
  expect(await largestJump(40, 0, (n) => (main().style.width = `${390 + 20 * n}px`))).toBeLessThanOrEqual(1);
  expect(await largestJump(40, 0, (n) => (main().style.height = `${600 - 8 * n}px`))).toBeLessThanOrEqual(1);

  await opened.list.value!.jumpTo(idOf(300));
  expect(await largestJump(200, 120)).toBeLessThanOrEqual(1);
  expect(rows().length).toBeLessThanOrEqual(300);
});

test("the rest of a long message appears below the button that shows it", async () => {
  openList();
  await receive(`First ${"word ".repeat(4000)}`);
  const more = page.getByRole("button", { name: "Read more" });
  await expect.element(more).toBeInViewport();
  const [row] = rows();
  const { top, height } = row.getBoundingClientRect();
  await more.click();
  await expect.poll(() => row.offsetHeight).toBeGreaterThan(2 * height);
  await nextFrame();
  expect(Math.abs(row.getBoundingClientRect().top - top)).toBeLessThanOrEqual(1);
  expect(document.activeElement).toBe(row);
});

test("a jump centres the message, and the button to the newest message leads back", async () => {
  await fillChat(2000);
  await openAt(2000);
  for (let n = 0; n < 5; n++) await opened.chat.timeline.loadOlder(); // makes the list longer than it is after the jump
  const showingNewest = vi.spyOn(opened.chat.timeline, "showNewest");
  for (const n of [100, 110, 1990]) {
    await opened.list.value!.jumpTo(idOf(n));
    const row = rows().find((one) => one.dataset.messageId === idOf(n))!;
    expect(row.getAnimations({ subtree: true })).toHaveLength(1);
    await expect.poll(() => Math.abs(middleOf(row) - middleOf(scroller()))).toBeLessThanOrEqual(1);
  }
  expect(showingNewest).not.toHaveBeenCalled();
  await opened.list.value!.jumpTo(idOf(100));
  await newestButton().click();
  await expect.poll(() => numbersInView().at(-1)).toBe(2000);
});

test("a jump that is still loading ends when the next one begins", async () => {
  await fillChat(2000);
  await openAt(2000);
  const { messages } = opened.kit;
  const getMessagesBetween = messages.getMessagesBetween.bind(messages);
  const loading = Promise.withResolvers<void>();
  vi.spyOn(messages, "getMessagesBetween").mockImplementationOnce((...range) =>
    loading.promise.then(() => getMessagesBetween(...range)),
  );
  const firstJump = opened.list.value!.jumpTo(idOf(100));
  await expect.element(page.getByRole("status", { name: "Loading" })).toBeVisible();
  await opened.list.value!.jumpTo(idOf(1995));
  expect(page.getByRole("status", { name: "Loading" }).query()).toBeNull();
  loading.resolve();
  expect(await firstJump).toBe(false);
  expect(numbersInView()).toContain(1995);
});

test("opens at the message that was chosen elsewhere, and jumps to the next one", async () => {
  await fillChat(2000);
  for (const n of [100, 1500]) {
    opened.chat.openAtMessage(ROOM, idOf(n));
    await expect.poll(numbersInView).toContain(n);
  }
  await showNewest();
  await expect.poll(() => rows().find(({ tabIndex }) => !tabIndex)?.dataset.messageId).toBe(idOf(2000));
});

test.each([100, 1000])(
  "opens at the last of %i messages if the user has searched for it, not at the first unread one",
  async (count) => {
    await fillPartlyRead(count, 40);
    opened.chat.openAtMessage(ROOM, idOf(count));
    await waitForFirstFrame();
    await new Promise((resolve) => setTimeout(resolve, 500));
    expect(numbersInView()).toContain(count);
    expect(unreadCount()).toBe(count - 40);
  },
);

test("after a jump to the last message of a read chat, the list follows new ones", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  await opened.list.value!.jumpTo(idOf(100));
  await receive("News");
  await expect.element(messageWith("News")).toBeInViewport();
});

test("after a search result and the newest message, shows what arrives while the page is hidden", async () => {
  await fillPartlyRead(100, 100);
  opened.chat.openAtMessage(ROOM, idOf(95));
  await expect.poll(numbersInView).toContain(95);
  await showNewest();
  await endComparison();
  setPageVisibility("hidden");
  for (let n = 1; n <= 20; n++) await receive(`Meanwhile ${n}.`);
  setPageVisibility("visible");
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("an unsent message does not keep the list from showing what arrived while the page was hidden", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  await receive("Mine", ME);
  const waiting = { eventId: null, status: "pending", timestamp: Date.now() } as const;
  await opened.kit.db.messages.where("eventId").equals("$Mine").modify(waiting);
  await expect.element(messageWith("Mine")).toBeInViewport();
  await showNewest();
  setPageVisibility("hidden");
  for (let n = 1; n <= 20; n++) await receive(`Meanwhile ${n}.`);
  setPageVisibility("visible");
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("the unread line leaves out what was read on another device while the page was hidden", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  setPageVisibility("hidden");
  const received = messagesAfter(100, 5);
  await store(received);
  await expect.element(unreadLine(5)).toBeInTheDocument();
  await opened.kit.rooms.markAsRead(ROOM, received[2].timestamp, 2);
  await expect.element(unreadLine(2)).toBeInTheDocument();
  await opened.kit.rooms.markAsRead(ROOM, received[4].timestamp, 0);
  await expect.element(page.getByText(/unread message/)).not.toBeInTheDocument();
  setPageVisibility("visible");
  await expect.element(messageWith("Missed 5.")).toBeInViewport();
});

test("the list leaves the missed messages that were read on another device", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  setPageVisibility("hidden");
  const received = messagesAfter(100, 60);
  await store(received);
  await expect.element(unreadLine(60)).toBeInViewport();
  await opened.kit.rooms.markAsRead(ROOM, received[29].timestamp, 30);
  await expect.element(unreadLine(30)).toBeInViewport();
  await opened.kit.rooms.markAsRead(ROOM, received[59].timestamp, 0);
  await expect.element(messageWith("Missed 60.")).toBeInViewport();
  setPageVisibility("visible");
  await receive("News");
  await expect.element(messageWith("News")).toBeInViewport();
});

test("the button to the newest message first leads back to the unread ones", async () => {
  await fillPartlyRead(500, 300);
  await expect.poll(unreadCount).toBe(200);
  await endComparison();
  openList();
  await expect.element(unreadLine(120)).toBeInViewport();
  await opened.list.value!.jumpTo(idOf(20));
  await newestButton().click();
  await expect.poll(() => numbersInView()[0]).toBeGreaterThan(300);
  expect(numbersInView()[0]).toBeLessThan(320);
  expect(unreadCount()).toBe(100); // no more are counted
  await newestButton().click();
  await expect.poll(unreadCount).toBe(0);
  await expect.poll(() => numbersInView().at(-1)).toBe(500);
});

test("after a jump and some scrolling, the button to the newest message marks the rest as read", async () => {
  await fillPartlyRead(400, 340);
  await endComparison();
  openList();
  await expect.element(unreadLine(36)).toBeInViewport();
  await opened.list.value!.jumpTo(idOf(335));
  const scrollTo370 = () => {
    if (numbersInView().at(-1)! < 370) scroller().scrollTop += 100;
    return readUntil();
  };
  await expect.poll(scrollTo370).toBeGreaterThan(timeOf(367));
  await newestButton().click();
  await expect.poll(unreadCount).toBe(0);
});

test("after a jump, the button leads to the messages that have arrived, and then to the end", async () => {
  await fillPartlyRead(400, 400);
  await endComparison();
  await openAt(400);
  await opened.list.value!.jumpTo(idOf(300));
  const news = Array.from({ length: 40 }, () => incoming());
  await store(news);
  await newestButton().click();
  await expect.element(unreadLine(40)).toBeInViewport();
  await newestButton().click();
  await expect.poll(readUntil).toBe(news[39].timestamp);
});

test("smooth scrolling to the newest message reaches it although the unread line goes away and messages grow", async () => {
  await fillPartlyRead(500, 493, 4);
  await expect.poll(unreadCount).toBe(4);
  openList();
  await expect.element(unreadLine(4)).toBeInViewport();
  await newestButton().click();
  await edit(idOf(480), "Grown. ".repeat(400));
  await expect.poll(() => numbersInView().at(-1)).toBe(500);
});

test("opens at the first unread message, and only messages on a visible page are read", async () => {
  await fillPartlyRead(500, 400, 60);
  const lastReadNumber = async () => Math.round(((await readUntil()) - START) / MINUTE);
  await expect.poll(unreadCount).toBe(60);

  setPageVisibility("hidden");
  openList();
  await expect.element(unreadLine(60)).toBeInViewport();
  const line = unreadLine(60).element();
  expect(line.getBoundingClientRect().top - scroller().getBoundingClientRect().top).toBeLessThan(80);
  expect(await lastReadNumber()).toBe(400);
  await endComparison();
  const unsynced = incoming({ senderId: PEER, eventId: "$unsynced", timestamp: timeOf(450.5) });
  await opened.kit.eventWriter.writeMessage(unsynced);
  opened.chat.initialSyncStatus = "ready";
  await expect.element(unreadLine(61)).toBeInViewport();

  setPageVisibility("visible");
  await expect.poll(lastReadNumber).toBeGreaterThan(400);
  expect(await lastReadNumber()).toBeLessThanOrEqual(numbersInView().at(-1)!);
  await newestButton().click();
  await expect.poll(lastReadNumber).toBe(499); // the last one that isn't the user's own
  await expect.poll(() => numbersInView().at(-1)).toBe(500);
  await expect.poll(unreadCount).toBe(0);

  setPageVisibility("hidden");
  for (let n = 1; n <= 20; n++) await receive(`Meanwhile ${n}.`);
  await expect.element(messageWith("Meanwhile 20.")).toBeInTheDocument();
  setPageVisibility("visible");
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("a jump to a message while the chat is still opening is not undone", async () => {
  await fillPartlyRead(400, 390);
  openList();
  await expect.poll(() => opened.list.value).toBeTruthy();
  await opened.list.value!.jumpTo(idOf(50));
  await new Promise((resolve) => setTimeout(resolve, 1500)); // the list waits a second for the first unread message
  expect(numbersInView()).toContain(50);
});

test("signing out while the history of the open chat is loading causes no error", async () => {
  await fillPartlyRead(100, 60);
  const loading = Promise.withResolvers<void>();
  vi.spyOn(opened.chat, "loadRoomMessages").mockReturnValue(loading.promise);
  openList();
  await expect.element(unreadLine(24)).toBeInViewport();
  const onError = vi.fn((event: PromiseRejectionEvent) => event.preventDefault());
  addEventListener("unhandledrejection", onError);
  onTestFinished(() => removeEventListener("unhandledrejection", onError));
  await opened.end();
  opened = openMessageList();
  loading.resolve();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(onError).not.toHaveBeenCalled();
});

test("shows a spinner as long as messages are missing before the newest one", async () => {
  await fillPartlyRead(100, 100);
  opened.chat.syncState = "SYNCING";
  openList();
  await receive("After a gap");
  const spinner = page.getByRole("status", { name: "Loading" });
  await expect.element(spinner).toBeInViewport();
  await endComparison();
  await receive("Without a gap");
  await expect.element(spinner).not.toBeInTheDocument();
});

test("messages that arrive behind a photo or call are read once it is closed", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  const isCallOpen = ref(true);
  const scope = effectScope();
  scope.run(() => usePageCover(() => isCallOpen.value));
  onTestFinished(() => scope.stop());
  const before = await readUntil();
  await receive("Are you talking to her?");
  await expect.element(page.getByText("1 unread message")).toBeInViewport();
  expect(await readUntil()).toBe(before);
  isCallOpen.value = false;
  await expect.poll(readUntil).toBeGreaterThan(before);
});

test("while the user is away from the visible page, the list stops at the first message that arrives", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  const before = await readUntil();
  vi.advanceTimersByTime(10 * MINUTE);
  for (let n = 1; n <= 40; n++) {
    await receive(`Missed ${n}.`);
    if (n % 10 === 0) await new Promise((resolve) => setTimeout(resolve, 700)); // as long as it takes to count as read
  }
  await expect.element(messageWith("Missed 40.")).toBeInTheDocument();
  await expect.element(messageWith("Missed 1.")).toBeInViewport();
  expect(await readUntil()).toBe(before);
  dispatchEvent(new Event("mousemove"));
  await expect.poll(readUntil).toBeGreaterThan(before);
  await expect.element(messageWith("Missed 1.")).toBeInViewport();
});

test("messages stay in place when the keyboard opens and the unread line leaves the viewport", async () => {
  await fillPartlyRead(200, 100);
  openList();
  await expect.element(unreadLine(60)).toBeInViewport();
  const row = rows().findLast(isInView)!;
  const distance = () => scroller().getBoundingClientRect().bottom - row.getBoundingClientRect().top;
  const before = distance();
  main().style.height = "300px";
  await expect.element(unreadLine(60)).not.toBeInTheDocument();
  await nextFrame();
  expect(distance()).toBeCloseTo(before, 0);
});

test("shows missed messages also when the keyboard closes at the same time", async () => {
  await fillPartlyRead(100, 100);
  main().style.height = "300px";
  await openAt(100);
  const missed = messagesAfter(100, 20);
  await endComparison();
  await store(missed);
  main().style.height = "600px";
  scroller().getBoundingClientRect(); // a page that measures anything has the browser scroll at once
  await nextFrame();
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("when the keyboard closes, the missed messages use the space, and the list follows the next one", async () => {
  await fillPartlyRead(100, 100);
  main().style.height = "300px";
  await openAt(100);
  await endComparison();
  await store(messagesAfter(100, 8));
  await expect.element(unreadLine(8)).toBeInViewport();
  await expect.element(messageWith("Missed 8.")).not.toBeInViewport();
  main().style.height = "600px";
  await expect.element(messageWith("Missed 8.")).toBeInViewport();
  await expect.element(unreadLine(8)).toBeInViewport();
  await expect.poll(readUntil).toBe(timeOf(108));
  for (let n = 1; n <= 4; n++) await receive(`News ${n}`);
  await expect.element(messageWith("News 4")).toBeInViewport();
});

test("messages that the user scrolls past while the chat opens are read", async () => {
  await fillPartlyRead(100, 60);
  openList();
  await waitForFirstFrame();
  scroller().scrollTop += 1500;
  await expect.poll(readUntil).toBeGreaterThan(timeOf(65));
});

test("after a fast scroll through hundreds of messages, all are read and the list stays at the end", async () => {
  await fillPartlyRead(1000, 100);
  await expect.poll(unreadCount).toBe(900);
  openList();
  await expect.element(unreadLine(540)).toBeInViewport();
  const fling = { x: 200, y: 300, yDistance: -60_000, speed: 60_000, gestureSourceType: "mouse" } as const;
  while (!numbersInView().includes(1000)) await cdp().send("Input.synthesizeScrollGesture", fling);
  await expect.poll(unreadCount).toBe(0);
  expect(numbersInView().at(-1)).toBe(1000);
});

test("a new device opens the chat at the first message that was not read on others", async () => {
  await fillChat(100);
  await opened.kit.rooms.bulkSyncRooms([{ id: ROOM, name: "Garden", membership: "join", unreadCount: 40 }]);
  await expect.poll(unreadCount).toBe(40);
  vi.spyOn(opened.chat, "wasEverRead").mockReturnValue(true);
  // the server has the read marker of the other devices
  vi.spyOn(opened.chat, "loadRoomMessages").mockImplementation(async () => {
    await opened.kit.rooms.markAsRead(ROOM, timeOf(60), 40);
  });
  await openAt(62); // message 61 is the user's own
  expect(unreadCount()).toBeGreaterThan(10);
});

test("a chat that was never read opens without the server, and is read after one frame", async () => {
  await fillChat(100);
  await opened.kit.rooms.bulkSyncRooms([{ id: ROOM, name: "Garden", membership: "join", unreadCount: 40 }]);
  await expect.poll(unreadCount).toBe(40);
  vi.spyOn(opened.chat, "loadRoomMessages").mockReturnValue(new Promise(() => {}));
  openList();
  await waitForFirstFrame();
  await nextFrame();
  opened.chat.setActiveRoom(null);
  await expect.poll(unreadCount).toBe(0);
});

test("in a chat that was never read before, the list stops at missed messages that arrive after it was opened", async () => {
  await fillChat(100);
  await opened.kit.rooms.bulkSyncRooms([{ id: ROOM, name: "Garden", membership: "join", unreadCount: 40 }]);
  await openAt(100);
  await endComparison();
  await expect.poll(readUntil).toBe(timeOf(100));
  await store(messagesAfter(100, 40));
  await expect.element(unreadLine(40)).toBeInViewport();
  expect(await readUntil()).toBeLessThan(timeOf(140));
});

test("when a gap before the shown messages is filled, the list goes to the first unread one, and the rest stays unread", async () => {
  await fillPartlyRead(100, 60);
  await expect.poll(unreadCount).toBe(40);
  await addGap(timeOf(60), timeOf(95));
  const loading = Promise.withResolvers<void>();
  vi.spyOn(opened.chat, "loadRoomMessages").mockReturnValue(loading.promise);
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  await openAt(100);
  await closeGap();
  loading.resolve();
  await expect.poll(numbersInView).toContain(61);
  await expect.poll(unreadCount).toBeLessThan(40);
  expect(unreadCount()).toBeGreaterThan(10);
});

test("sending below a gap leaves its messages unread; the button to the newest message marks them as read", async () => {
  await fillPartlyRead(160, 60);
  await expect.poll(unreadCount).toBe(100);
  await addGap(timeOf(100), timeOf(140));
  vi.spyOn(opened.chat, "loadRoomMessages").mockResolvedValue();
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  openList();
  await expect.element(newestButton()).toBeVisible();
  await showNewest();
  await expect.poll(readUntil).toBe(timeOf(100));
  await closeGap();
  await expect.poll(numbersInView).toContain(101);

  await addGap(timeOf(120), timeOf(140));
  await newestButton().click();
  await expect.poll(unreadCount).toBe(0);
  await closeGap();
  await expect.poll(numbersInView).toContain(160);
  expect(unreadCount()).toBe(0);
});

test("scrolling on from a search result behind a gap leaves the messages in the gap unread", async () => {
  await fillPartlyRead(160, 60);
  await addGap(timeOf(100), timeOf(140));
  vi.spyOn(opened.chat, "loadRoomMessages").mockResolvedValue();
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  opened.chat.openAtMessage(ROOM, idOf(150));
  await waitForFirstFrame();
  await expect.poll(numbersInView).toContain(150);
  scroller().scrollTop += 100;
  await new Promise((resolve) => setTimeout(resolve, 500)); // until the messages in the viewport count as seen
  expect(await readUntil()).toBeLessThanOrEqual(timeOf(100));
});

test("messages passed by scrolling on from a search result are read once it is known that none is missing", async () => {
  await fillPartlyRead(400, 350);
  await opened.kit.db.rooms.update(ROOM, { joinedUpTo: timeOf(360) }); // a gap may begin there
  vi.spyOn(opened.chat, "loadRoomMessages").mockResolvedValue();
  opened.chat.openAtMessage(ROOM, idOf(385));
  await waitForFirstFrame();
  await expect.poll(numbersInView).toContain(385);
  scroller().scrollTop += 100;
  await expect.poll(readUntil).toBe(timeOf(360));
  await endComparison();
  await expect.poll(readUntil).toBeGreaterThan(timeOf(380));
});

test("sending before a gap is found leaves its messages unread", async () => {
  await fillPartlyRead(10, 10);
  const older = { after: 0, before: timeOf(1), token: "older" };
  await opened.kit.history.changeGaps(ROOM, () => [older]);
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  await openAt(10);
  const missed = messagesAfter(10, 100);
  const { eventWriter, history } = opened.kit;
  await eventWriter.writeMessages(missed.slice(40, 45));
  await expect.element(messageWith("Missed 45.")).toBeInViewport();
  await showNewest();
  await history.changeGaps(ROOM, () => [{ after: timeOf(10), before: missed[40].timestamp, token: "gap" }, older]);
  await expect.poll(() => rows()[0].textContent).toContain("Missed 41.");
  await eventWriter.writeMessages(missed.slice(45));
  await expect.element(messageWith("Missed 100.")).toBeInTheDocument();

  await eventWriter.writeMessages(missed.slice(0, 40));
  await history.changeGaps(ROOM, () => [older]);
  await endComparison();
  await expect.element(messageWith("Missed 1.")).toBeInViewport();
});

test("shows missed messages that others wrote before the user's last answer", async () => {
  await fillPartlyRead(10, 10);
  const answer = incoming({ content: "My answer", senderId: ME, timestamp: timeOf(90) });
  await endComparison();
  await opened.kit.eventWriter.writeMessage(answer);
  openList();
  await expect.element(messageWith("My answer")).toBeInViewport();
  const missed = messagesAfter(10, 40);
  await store(missed);
  await expect.element(messageWith("Missed 1.")).toBeInViewport();
  await expect.element(messageWith("Missed 40.")).not.toBeInViewport();
});

test("the scroll position is kept when a sent message moves to its time at the server", async () => {
  await fillChat(25);
  await opened.kit.eventWriter.writeMessage(
    incoming({ content: "Sent", senderId: ME, timestamp: timeOf(6.5), eventId: "$sent" }),
  );
  await openAt(25);
  scroller().scrollTop -= 400;
  const row = await readInNextFrame(() => rows().find(isInView)!);
  const position = middleOf(row);
  await opened.kit.db.messages.where({ eventId: "$sent" }).modify({ timestamp: timeOf(25.5) });
  await expect.poll(() => rows().at(-1)!.textContent).toContain("Sent");
  expect(await readInNextFrame(() => middleOf(row))).toBeCloseTo(position);
});

test("the user can scroll up from the newest message at the moment when a row is added", async () => {
  await fillChat(100);
  await openAt(100);
  scroller().scrollTop -= 400;
  scroller().querySelector("ol")!.append(document.createElement("li")); // before the scroll event
  await nextFrame();
  await expect.poll(numbersInView).not.toContain(100);
});

test("a message above an old unsent one is read once it was shown", async () => {
  await fillPartlyRead(100, 100);
  await endComparison();
  await opened.kit.db.messages
    .where("eventId")
    .equals(idOf(70))
    .modify({ eventId: null, senderId: ME, status: "failed" });
  await addGap(timeOf(50), timeOf(80));
  vi.spyOn(opened.chat, "loadRoomMessages").mockResolvedValue();
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  await openAt(70);
  const news = incoming();
  await opened.kit.eventWriter.writeMessage(news);
  await expect.poll(readUntil).toBe(news.timestamp);
});

test("sending before the chat has opened does not skip the unread messages", async () => {
  await fillPartlyRead(100, 60);
  await endComparison();
  openList();
  await nextTick();
  await showNewest();
  await expect.element(unreadLine(24)).toBeInViewport();
});

test("shows missed messages that could be loaded only after another interruption", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  await addGap(timeOf(100));
  void receive("The newest one");
  await expect.element(messageWith("The newest one")).toBeInViewport();
  await new Promise((resolve) => setTimeout(resolve, 3000));
  const missed = messagesAfter(100, 30);
  await store(missed);
  await closeGap();
  await expect.element(unreadLine(31)).toBeInViewport();
});

test("after the newest message was shown offline, the list stops at the first missed one", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await showNewest();
  const missed = messagesAfter(100, 30);
  await endComparison();
  void store(missed);
  await expect.element(unreadLine(30)).toBeInViewport();
});

test("the line moves up to missed messages that are loaded later", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  const missed = messagesAfter(100, 60);
  await addGap(timeOf(100));
  await store(missed.slice(20));
  await expect.element(unreadLine(40)).toBeInViewport();
  await store(missed.slice(0, 20));
  await closeGap();
  await expect.element(unreadLine(60)).toBeInViewport();
});

test("after sending offline, the list goes to the first missed message", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  await receive("My answer", ME);
  await showNewest();
  await expect.element(messageWith("My answer")).toBeInViewport();
  const missed = messagesAfter(100, 40);
  await store(missed);
  await expect.element(unreadLine(40)).toBeInViewport();
});

test("a group change made on another device does not hide the missed messages before it", async () => {
  await fillPartlyRead(100, 100);
  await openAt(100);
  await endComparison();
  const missed = messagesAfter(100, 40);
  const change = incoming({ senderId: ME, type: "system", timestamp: timeOf(141) });
  void Promise.all([...missed, change].map((one) => opened.kit.eventWriter.writeMessage(one)));
  await expect.element(unreadLine(40)).toBeInViewport();
});

test("shows missed messages although the list was shorter for a while", async () => {
  await fillPartlyRead(29, 29);
  await openAt(29);
  await endComparison();
  await addGap(timeOf(2), timeOf(20));
  await expect.poll(() => rows().length).toBeLessThan(20);
  await nextFrame();
  for (let n = 1; n <= 40; n++) await receive(`Missed ${n}.`);
  await closeGap();
  await expect.element(messageWith("Missed 1.")).toBeInViewport();
});

test("a cleared chat opens at its first new message, and is read once all were shown", async () => {
  await fillPartlyRead(112, 100, 7);
  const clearedAt = timeOf(100);
  opened.kit.eventWriter.setClearedAtTs(ROOM, clearedAt);
  await opened.kit.messages.purgeBeforeTimestamp(ROOM, clearedAt);
  await expect.poll(unreadCount).toBe(7);
  openList();
  await expect.element(unreadLine(7)).toBeInViewport();
  await expect.poll(scrollOn, { interval: 200 }).toBe(0);
});

test("opens at the first unread message behind hundreds of group changes", async () => {
  await fillPartlyRead(260, 100, 6);
  const isChange = ({ timestamp }: { timestamp: number }) => timestamp > timeOf(100) && timestamp <= timeOf(250);
  await opened.kit.db.messages.filter(isChange).modify({ type: "system", senderId: PEER });
  await expect.poll(unreadCount).toBe(6);
  openList();
  await expect.element(unreadLine(6)).toBeInViewport();
});

test("after rejoining a group, opens at the first message since then", async () => {
  await fillPartlyRead(310, 100);
  const joinedAt = timeOf(300.5);
  const isUnreadable = ({ timestamp }: { timestamp: number }) => timestamp > timeOf(100) && timestamp < joinedAt;
  await opened.kit.db.messages.filter(isUnreadable).modify({ decryptionStatus: "failed", senderId: PEER });
  await opened.chat.addRoom({ id: ROOM, name: "Lake house", isGroup: true, joinedAt });
  await expect.poll(unreadCount).toBe(210);
  openList();
  await expect.element(unreadLine(6)).toBeInViewport();
});

test("opens at the first of many missed calls", async () => {
  await fillPartlyRead(100, 100, 20);
  const call = (n: number) =>
    incoming({
      type: "system",
      content: "",
      timestamp: timeOf(100 + n),
      callInfo: { callId: `call ${n}`, callType: "voice", missed: true },
    });
  const calls = Array.from({ length: 20 }, (_, n) => opened.kit.eventWriter.toLocalMessage(call(n + 1)));
  await opened.kit.db.messages.bulkAdd(calls);
  await expect.poll(unreadCount).toBe(20);
  openList();
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("empty messages at the beginning of a chat do not keep it unread", async () => {
  await fillPartlyRead(10, 0.5, 7);
  for (const n of [1, 2, 3]) await edit(idOf(n), "");
  await expect.poll(unreadCount).toBe(7);
  openList();
  await expect.poll(scrollOn, { interval: 200 }).toBe(0);
});

test("messages are copied as plain text, and without a selection nothing is copied", async () => {
  await fillChat(2);
  await openList();
  await expect.element(messageWith("Message 2")).toBeVisible();
  const copy = () => {
    const clipboardData = new DataTransfer();
    rows()[0].dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
    return clipboardData.types.map((type) => [type, clipboardData.getData(type)]);
  };
  expect(copy()).toEqual([]);
  getSelection()!.selectAllChildren(rows()[0]);
  expect(copy()).toEqual([["text/plain", "Message 1. Words that make it long enough for some lines."]]);
});
