import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { cdp, page } from "vitest/browser";
import { effectScope, nextTick, ref } from "vue";
import { incoming, ME, PEER, ROOM } from "#entities/chat/db/testSetup";
import { hexEncodeName } from "#entities/platform/hexName";
import { usePageCover } from "#shared/lib/page/pageCover";
import { MINUTE, openMessageList } from "./testList";

const START = Date.now() - 5000 * MINUTE;
const idOf = (n: number) => `$${ROOM}${n}`;

let opened: ReturnType<typeof openMessageList>;
const fillChat = (count: number) => opened.fill(ROOM, count, START);
/** A group whose first `read` messages were read on this device, with the given unread count. */
async function fillPartlyRead(count: number, read: number, unread = count - read) {
  await fillChat(count);
  await opened.kit.rooms.bulkSyncRooms([{ id: ROOM, name: "Garden", membership: "join" }]);
  await opened.kit.rooms.markAsRead(ROOM, START + read * MINUTE, unread);
}
const openList = () => opened.chat.setActiveRoom(ROOM);
const say = (text: string, senderId = PEER) =>
  opened.kit.eventWriter.writeMessage(incoming({ content: text, senderId, eventId: `$${text}` }));
/** As after the stored messages were compared with the client's: none is missing before those that arrive next. */
const endComparison = () =>
  opened.kit.history.compareOnce(ROOM, () => opened.kit.history.endComparison(ROOM, Infinity));
const edit = (eventId: string, content: string) =>
  opened.kit.db.messages.where("eventId").equals(eventId).modify({ content });

beforeEach(() => {
  opened = openMessageList();
  vi.spyOn(document, "visibilityState", "get").mockReturnValue("visible");
});
afterEach(async () => {
  await opened.end();
  vi.restoreAllMocks();
});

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
const inView = () =>
  rows()
    .filter(isInView)
    .map((row) => Number(/Message (\d+)/.exec(row.textContent!)?.[1]));
const unreadLine = (count: number) => page.getByRole("listitem").filter({ hasText: `${count} unread messages` });
const message = (text: string | RegExp) => page.getByRole("listitem").filter({ hasText: text });

/** Runs `work` in the next frame, and reads when that frame has its final layout: earlier or later, every list seems to jump. */
const frame = <T>(work: () => void, read: () => T) =>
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

const nextFrame = () =>
  frame(
    () => {},
    () => {},
  );

/** Scrolls by `step` pixels in each frame. Returns the largest distance between the row in the middle and its expected position. */
async function largestJump(
  frames: number,
  step: number,
  meanwhile: (n: number) => unknown = () => {},
): Promise<number> {
  const positionOf = (row: Element) => row.getBoundingClientRect().top - scroller().getBoundingClientRect().bottom;
  const middleRow = () => {
    // the only row that keeps its position when the width changes and texts wrap differently
    const row = rows().find((one) => one.getBoundingClientRect().bottom > middleOf(scroller())) ?? rows().at(-1)!;
    return { row, top: positionOf(row) };
  };
  let largest = 0;
  let painted = await frame(() => {}, middleRow);
  for (let n = 0; n < frames; n++) {
    let scrolled = 0; // less than a step where the next page is still to come
    const work = () => {
      const before = scroller().scrollTop;
      scroller().scrollTop += step;
      scrolled = scroller().scrollTop - before;
      void meanwhile(n);
    };
    const { row, top } = painted;
    const jump = await frame(work, () => {
      painted = middleRow();
      return row.isConnected ? Math.abs(positionOf(row) - top + scrolled) : 0;
    });
    largest = Math.max(largest, jump);
  }
  return largest;
}

test("opens at the newest message and follows new ones", async () => {
  await fillChat(500);
  openList();
  await expect.poll(() => inView().at(-1)).toBe(500);
  await say("And one more");
  await expect.element(message("And one more")).toBeInViewport();

  document.documentElement.style.setProperty("--emoji-picker-height", "300px");
  const roomBelow = () =>
    scroller().getBoundingClientRect().bottom - message("And one more").element().getBoundingClientRect().bottom;
  await expect.poll(roomBelow).toBeGreaterThan(300);
  document.documentElement.style.removeProperty("--emoji-picker-height");
  await expect.poll(roomBelow).toBeLessThan(100);
});

test("after a change of the time zone, all messages show the new local times and days", async () => {
  const fly = (timezoneId: string) => cdp().send("Emulation.setTimezoneOverride", { timezoneId });
  const days = () => scroller().textContent!.match(/Jan \d/g);
  await fly("Europe/Berlin");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  await opened.fill(ROOM, 2, Date.UTC(2026, 0, 1, 22, 58));
  openList();
  await expect.element(message("Message 1")).toHaveTextContent("11:59 PM");
  expect(days()).toEqual(["Jan 1", "Jan 2"]);
  await fly("Asia/Tokyo");
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await expect.element(message("Message 1")).toHaveTextContent("7:59 AM");
  expect(days()).toEqual(["Jan 2"]);
  await fly("");
});

test("a screen reader announces each new message of others once, and no older ones", async () => {
  await fillChat(500);
  openList();
  await expect.poll(() => inView().at(-1)).toBe(500);
  const heard: string[] = [];
  const isHeard = ({ parentElement }: Node) => {
    const region = parentElement?.closest("[aria-live], [role=status]");
    return !!region && region.ariaLive !== "off";
  };
  const listener = new MutationObserver((changes) => {
    for (const { addedNodes } of changes)
      for (const node of addedNodes) if (isHeard(node) && node.textContent) heard.push(node.textContent);
  });
  listener.observe(main(), { childList: true, characterData: true, subtree: true });
  const scrollUp = () => {
    scroller().scrollTop = 0;
    return rows().length;
  };
  await expect.poll(scrollUp).toBeGreaterThan(50);
  const scrollDown = () => {
    scroller().scrollTop = scroller().scrollHeight;
    return inView().at(-1);
  };
  await expect.poll(scrollDown).toBe(500); // older messages may still be on their way
  await nextFrame();
  await say("Mine", ME);
  await Promise.all([say("One"), say("Two")]);
  await edit("$One", "One!");
  await expect.element(message("One!")).toBeInViewport();
  await opened.kit.db.messages.where("eventId").equals("$Mine").modify({ status: "failed" });
  const texts = [/: One$/, /: Two$/, /^Not sent: Mine$/];
  await expect.poll(() => heard.sort()).toEqual(texts.map((text) => expect.stringMatching(text)));
  listener.disconnect();
});

test("one line stands for all unreadable messages from before joining, and later messages stay in the list", async () => {
  await fillChat(410);
  const { chat, kit } = opened;
  const joinedAt = START + 400.5 * MINUTE;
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
  expect([rows().length, inView().at(-1)]).toEqual([10, 410]);
  loadOlder.mockRestore();

  await kit.db.messages
    .filter(({ timestamp }) => timestamp <= START + 40 * MINUTE)
    .modify({ decryptionStatus: "ok", fileInfo: fileFor(ME) });
  const scrollTo = (deltaY: number, n: number) => () => {
    scroller().dispatchEvent(new WheelEvent("wheel", { deltaY }));
    return inView().includes(n);
  };
  await expect.poll(scrollTo(-100, 40)).toBe(true);
  await expect.poll(scrollTo(100, 410)).toBe(true);
});

test("keeps following the newest messages when a gap is found before them", async () => {
  await fillChat(100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  // has no effect, as when the next burst arrives before it ends
  vi.spyOn(opened.chat.timeline, "showNewest").mockImplementationOnce(nextFrame);
  const [after, before] = [START + 80 * MINUTE, START + 95 * MINUTE];
  await opened.kit.history.changeGaps(ROOM, () => [{ after, before, token: "gap" }]);
  await expect.poll(() => [rows()[0]?.dataset.messageId, inView().at(-1)]).toEqual([idOf(95), 100]);
});

test("a new message appears at once also when the list is full", async () => {
  await fillPartlyRead(400, 400);
  openList();
  await expect.element(message(/^Message 400\./)).toBeInViewport();
  markGapless();
  while (rows().length < 290) await opened.chat.timeline.loadOlder();
  await opened.kit.eventWriter.writeMessages(Array.from({ length: 10 }, () => incoming()));
  await expect.poll(() => rows().length).toBe(300);
  const start = performance.now();
  await say("One more");
  await expect.element(message("One more")).toBeInViewport();
  expect(performance.now() - start).toBeLessThan(3000);
});

test("messages behind a gap count as read only after those in the gap were loaded and shown", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  const burst = Array.from({ length: 30 }, (_, n) => incoming({ content: `Burst ${n}.` }));
  await opened.kit.history.changeGaps(ROOM, () => [
    { after: burst[5].timestamp, before: burst[26].timestamp, token: "gap" },
  ]);
  await opened.kit.eventWriter.writeMessages([...burst.slice(0, 6), ...burst.slice(26)]);
  await expect.element(message("Burst 5.")).toBeInViewport();
  const readUntil = async () => (await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs!;
  await expect.poll(readUntil).toBe(burst[5].timestamp);
  await opened.kit.eventWriter.writeMessages(burst.slice(6, 26));
  await opened.kit.history.changeGaps(ROOM, () => []);
  await expect.element(message("Burst 6.")).toBeInViewport();
  await expect.poll(readUntil).toBeGreaterThan(burst[6].timestamp);
  expect(await readUntil()).toBeLessThan(burst[29].timestamp);
});

test("messages before a gap that were shown are read once it is filled, also if the user has gone on", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  const burst = Array.from({ length: 60 }, (_, n) => incoming({ content: `Burst ${n}.` }));
  await opened.kit.history.changeGaps(ROOM, () => [{ after: START + 100 * MINUTE, before: Infinity }]);
  await opened.kit.eventWriter.writeMessages([...burst.slice(0, 6), ...burst.slice(26)]);
  await expect.element(message("Burst 5.")).toBeInViewport();
  await new Promise((resolve) => setTimeout(resolve, 200)); // until they count as seen
  scroller().scrollTop += 700;
  await expect.element(message("Burst 5.")).not.toBeInViewport();
  await opened.kit.eventWriter.writeMessages(burst.slice(6, 26));
  await opened.kit.history.changeGaps(ROOM, () => []);
  const readUntil = async () => (await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs!;
  await expect.poll(readUntil).toBeGreaterThanOrEqual(burst[5].timestamp);
  expect(await readUntil()).toBeLessThan(burst[6].timestamp);
});

test("stops at the first message of a burst that doesn't fit into the viewport", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  await Promise.all(Array.from({ length: 60 }, (_, i) => say(`Burst ${i + 1}.`)));
  await expect.element(message("Burst 60.")).toBeInTheDocument();
  await expect.element(message("Burst 1.")).toBeInViewport();
  expect(message("Burst 60.").element().getBoundingClientRect().top).toBeGreaterThan(600);
});

test("after an answer to a text longer than the viewport, the list follows new messages", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  for (const n of [1, 2]) {
    await say(`Long ${n}. ${"Words. ".repeat(500)}`);
    await expect.poll(() => scroller().scrollHeight - scroller().scrollTop).toBeGreaterThan(700);
    await say(`Answer ${n}`, ME);
    await opened.list.value!.showNewest();
    await expect.element(message(`Answer ${n}`)).toBeInViewport();
    await say(`Reply ${n}`);
    await expect.element(message(`Reply ${n}`)).toBeInViewport();
  }
});

test("the first unread message stays at the top while messages around it grow", async () => {
  await fillPartlyRead(200, 100);
  openList();
  await expect.element(unreadLine(60)).toBeInViewport();
  const topOf = () => unreadLine(60).element().getBoundingClientRect().top;
  const top = topOf();
  for (const n of [102, 103, 98]) {
    const height = scroller().scrollHeight;
    await edit(idOf(n), "Grown. ".repeat(100));
    await expect.poll(() => scroller().scrollHeight).toBeGreaterThan(height);
    expect(Math.abs(topOf() - top)).toBeLessThanOrEqual(1);
  }
});

test("the list stays in place when the first unread message is deleted", async () => {
  await fillPartlyRead(200, 100);
  openList();
  await expect.element(unreadLine(60)).toBeInViewport();
  const readUntil = async () => (await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs;
  await expect.poll(readUntil).toBeGreaterThan(START + 102 * MINUTE);
  await new Promise((resolve) => setTimeout(resolve, 600)); // until the messages in the viewport could be read
  await opened.kit.db.messages.where("eventId").equals(idOf(102)).delete();
  await expect.element(message(/^Message 102\./)).not.toBeInTheDocument();
  await nextFrame();
  expect(inView()).toContain(103);
});

test("shown messages stay until newer ones are stored", async () => {
  await fillChat(100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  const loading = vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  const [after, before] = [START + 100 * MINUTE, START + 200 * MINUTE];
  await opened.kit.history.changeGaps(ROOM, () => [{ after, before, token: "gap" }]);
  await expect.poll(() => loading.mock.calls.length).toBeGreaterThan(0);
  expect(inView().at(-1)).toBe(100);
  await say("News");
  await expect.element(message("News")).toBeInViewport();
  expect(rows()).toHaveLength(1);
});

test("a gap before the newest message does not empty the viewport", async () => {
  await fillChat(100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  const realSetTimeout = setTimeout;
  /** The grace period of one second never ends. */
  const withoutGrace = (run: () => void, ms?: number) => (ms === 1000 ? 0 : realSetTimeout(run, ms));
  vi.spyOn(window, "setTimeout").mockImplementation(withoutGrace as typeof setTimeout);
  const [after, before] = [START + 100 * MINUTE, START + 200 * MINUTE];
  await opened.kit.history.changeGaps(ROOM, () => [{ after, before, token: "gap" }]);
  await say("News");
  await expect.poll(() => opened.chat.timeline.messages.length).toBe(1);
  await nextFrame();
  expect(inView().at(-1)).toBe(100);
  await opened.kit.history.changeGaps(ROOM, () => []);
  await expect.element(message("News")).toBeInViewport();
  expect(rows().length).toBeGreaterThan(20);
});

test("the scroll position is kept in every frame while messages load, arrive, grow and wrap", async () => {
  await fillChat(1000);
  openList();
  await expect.poll(() => inView().at(-1)).toBe(1000);
  expect(await largestJump(200, -120)).toBeLessThanOrEqual(1);
  expect(rows().length).toBeLessThanOrEqual(300);
  expect(await largestJump(20, 0, (n) => say(`News ${n}`))).toBeLessThanOrEqual(1);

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
  await say(`First ${"word ".repeat(4000)}`);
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
  openList();
  await expect.poll(() => inView().at(-1)).toBe(2000);
  for (let n = 0; n < 5; n++) await opened.chat.timeline.loadOlder(); // makes the list longer than it is after the jump
  const showNewest = vi.spyOn(opened.chat.timeline, "showNewest");
  for (const n of [100, 110, 1990]) {
    await opened.list.value!.jumpTo(idOf(n));
    const row = rows().find((one) => one.dataset.messageId === idOf(n))!;
    expect(row.getAnimations({ subtree: true })).toHaveLength(1);
    await expect.poll(() => Math.abs(middleOf(row) - middleOf(scroller()))).toBeLessThanOrEqual(1);
  }
  expect(showNewest).not.toHaveBeenCalled();
  await opened.list.value!.jumpTo(idOf(100));
  await page.getByRole("button", { name: "Return to latest" }).click();
  await expect.poll(() => inView().at(-1)).toBe(2000);
});

test("a jump that is still loading ends when the next one begins", async () => {
  await fillChat(2000);
  openList();
  await expect.poll(() => inView().at(-1)).toBe(2000);
  const { messages } = opened.kit;
  const read = messages.getMessagesBetween.bind(messages);
  const loading = Promise.withResolvers<void>();
  vi.spyOn(messages, "getMessagesBetween").mockImplementationOnce((...range) =>
    loading.promise.then(() => read(...range)),
  );
  const first = opened.list.value!.jumpTo(idOf(100));
  await expect.element(page.getByRole("status", { name: "Loading" })).toBeVisible();
  await opened.list.value!.jumpTo(idOf(1995));
  expect(page.getByRole("status", { name: "Loading" }).query()).toBeNull();
  loading.resolve();
  expect(await first).toBe(false);
  expect(inView()).toContain(1995);
});

test("opens at the message that was chosen elsewhere, and jumps to the next one", async () => {
  await fillChat(2000);
  for (const n of [100, 1500]) {
    opened.chat.openAtMessage(ROOM, idOf(n));
    await expect.poll(inView).toContain(n);
  }
  await opened.list.value!.showNewest(); // as after sending
  await expect.poll(() => rows().find(({ tabIndex }) => !tabIndex)?.dataset.messageId).toBe(idOf(2000));
});

test("after a search result and the newest message, shows what arrives while the page is hidden", async () => {
  await fillPartlyRead(100, 100);
  opened.chat.openAtMessage(ROOM, idOf(95));
  await expect.poll(inView).toContain(95);
  await opened.list.value!.showNewest();
  await endComparison();
  const visibility = vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
  document.dispatchEvent(new Event("visibilitychange"));
  for (let n = 1; n <= 20; n++) await say(`Meanwhile ${n}.`);
  visibility.mockReturnValue("visible");
  document.dispatchEvent(new Event("visibilitychange"));
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("an unsent message does not keep the list from showing what arrived while the page was hidden", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  await say("Mine", ME);
  const waiting = { eventId: null, status: "pending", timestamp: Date.now() } as const;
  await opened.kit.db.messages.where("eventId").equals("$Mine").modify(waiting);
  await expect.element(message("Mine")).toBeInViewport();
  await opened.list.value!.showNewest();
  const visibility = vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
  document.dispatchEvent(new Event("visibilitychange"));
  for (let n = 1; n <= 20; n++) await say(`Meanwhile ${n}.`);
  visibility.mockReturnValue("visible");
  document.dispatchEvent(new Event("visibilitychange"));
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("the unread line leaves out what was read on another device while the page was hidden", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  markGapless();
  const visibility = vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
  document.dispatchEvent(new Event("visibilitychange"));
  const news = Array.from({ length: 5 }, () => incoming());
  await opened.kit.eventWriter.writeMessages(news);
  await expect.element(unreadLine(5)).toBeInTheDocument();
  await opened.kit.rooms.markAsRead(ROOM, news[2].timestamp, 2);
  await expect.element(unreadLine(2)).toBeInTheDocument();
  await opened.kit.rooms.markAsRead(ROOM, news[4].timestamp, 0);
  await expect.element(page.getByText(/unread message/)).not.toBeInTheDocument();
  visibility.mockReturnValue("visible");
  document.dispatchEvent(new Event("visibilitychange"));
  await expect.element(message(news[4].content)).toBeInViewport();
});

test("the button to the newest message first leads back to the unread ones", async () => {
  await fillPartlyRead(500, 300);
  const unread = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
  await expect.poll(unread).toBe(200);
  await endComparison();
  openList();
  await expect.element(unreadLine(120)).toBeInViewport();
  await opened.list.value!.jumpTo(idOf(20));
  const newest = page.getByRole("button", { name: /Return to latest/ });
  await newest.click();
  await expect.poll(() => inView()[0]).toBeGreaterThan(300);
  expect(inView()[0]).toBeLessThan(320);
  expect(unread()).toBe(100); // no more are counted
  await newest.click();
  await expect.poll(unread).toBe(0);
  await expect.poll(() => inView().at(-1)).toBe(500);
});

test("after a jump and some scrolling, the button to the newest message marks the rest as read", async () => {
  await fillPartlyRead(400, 340);
  await endComparison();
  openList();
  await expect.element(unreadLine(36)).toBeInViewport();
  await opened.list.value!.jumpTo(idOf(335));
  const readOn = () => {
    if (inView().at(-1)! < 370) scroller().scrollTop += 100;
    return opened.chat.storedRoomMap.get(ROOM)!.lastReadInboundTs;
  };
  await expect.poll(readOn).toBeGreaterThan(START + 367 * MINUTE);
  await page.getByRole("button", { name: /Return to latest/ }).click();
  await expect.poll(() => opened.chat.storedRoomMap.get(ROOM)!.unreadCount).toBe(0);
});

test("after a jump, the button leads to the messages that have arrived, and then to the end", async () => {
  await fillPartlyRead(400, 400);
  await endComparison();
  openList();
  await expect.poll(() => inView().at(-1)).toBe(400);
  await opened.list.value!.jumpTo(idOf(300));
  const news = Array.from({ length: 40 }, () => incoming());
  await opened.kit.eventWriter.writeMessages(news);
  const newest = page.getByRole("button", { name: /Return to latest/ });
  await newest.click();
  await expect.element(unreadLine(40)).toBeInViewport();
  await newest.click();
  await expect.poll(() => opened.chat.storedRoomMap.get(ROOM)!.lastReadInboundTs).toBe(news[39].timestamp);
});

test("smooth scrolling to the newest message reaches it although the unread line goes away and messages grow", async () => {
  await fillPartlyRead(500, 493, 4);
  await expect.poll(() => opened.chat.storedRoomMap.get(ROOM)?.unreadCount).toBe(4);
  openList();
  await expect.element(unreadLine(4)).toBeInViewport();
  await page.getByRole("button", { name: /Return to latest/ }).click();
  await edit(idOf(480), "Grown. ".repeat(400));
  await expect.poll(() => inView().at(-1)).toBe(500);
});

test("opens at the first unread message, and only messages on a visible page are read", async () => {
  await fillPartlyRead(500, 400, 60);
  const readUntil = async () =>
    Math.round(((await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs - START) / MINUTE);
  await expect.poll(() => opened.chat.storedRoomMap.get(ROOM)?.unreadCount).toBe(60);

  const visibility = vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
  openList();
  await expect.element(unreadLine(60)).toBeInViewport();
  const line = unreadLine(60).element();
  expect(line.getBoundingClientRect().top - scroller().getBoundingClientRect().top).toBeLessThan(80);
  expect(await readUntil()).toBe(400);
  await endComparison();
  const unsynced = incoming({ senderId: PEER, eventId: "$unsynced", timestamp: START + 450.5 * MINUTE });
  await opened.kit.eventWriter.writeMessage(unsynced);
  opened.chat.initialSyncStatus = "ready";
  await expect.element(unreadLine(61)).toBeInViewport();

  visibility.mockReturnValue("visible");
  document.dispatchEvent(new Event("visibilitychange"));
  await expect.poll(readUntil).toBeGreaterThan(400);
  expect(await readUntil()).toBeLessThanOrEqual(inView().at(-1)!);
  await page.getByRole("button", { name: /Return to latest/ }).click();
  await expect.poll(readUntil).toBe(499);
  await expect.poll(() => inView().at(-1)).toBe(500);
  await expect.poll(() => opened.chat.storedRoomMap.get(ROOM)?.unreadCount).toBe(0);

  visibility.mockReturnValue("hidden");
  document.dispatchEvent(new Event("visibilitychange"));
  for (let n = 1; n <= 20; n++) await say(`Meanwhile ${n}.`);
  await expect.element(message("Meanwhile 20.")).toBeInTheDocument();
  visibility.mockReturnValue("visible");
  document.dispatchEvent(new Event("visibilitychange"));
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("a jump to a message while the chat is still opening is not undone", async () => {
  await fillPartlyRead(400, 390);
  openList();
  await expect.poll(() => opened.list.value).toBeTruthy();
  await opened.list.value!.jumpTo(idOf(50));
  await new Promise((resolve) => setTimeout(resolve, 1500)); // the list waits a second for the first unread message
  expect(inView()).toContain(50);
});

test("shows a spinner as long as messages are missing before the newest one", async () => {
  await fillPartlyRead(100, 100);
  opened.chat.syncState = "SYNCING";
  openList();
  await say("After a gap");
  const spinner = page.getByRole("status", { name: "Loading" });
  await expect.element(spinner).toBeInViewport();
  await endComparison();
  await say("Without a gap");
  await expect.element(spinner).not.toBeInTheDocument();
});

test("messages that arrive behind a photo or call are read once it is closed", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  const isCallOpen = ref(true);
  const scope = effectScope();
  scope.run(() => usePageCover(() => isCallOpen.value));
  onTestFinished(() => scope.stop());
  const readUntil = async () => (await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs;
  const before = await readUntil();
  await say("Are you talking to her?");
  await expect.element(page.getByText("1 unread message")).toBeInViewport();
  expect(await readUntil()).toBe(before);
  isCallOpen.value = false;
  await expect.poll(readUntil).toBeGreaterThan(before);
});

test("shows missed messages also when the keyboard closes at the same time", async () => {
  await fillPartlyRead(100, 100);
  main().style.height = "300px";
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  const missed = Array.from({ length: 20 }, (_, n) => incoming({ timestamp: START + (101 + n) * MINUTE }));
  await endComparison();
  await opened.kit.eventWriter.writeMessages(missed);
  main().style.height = "600px";
  scroller().getBoundingClientRect(); // a page that measures anything has the browser scroll at once
  await nextFrame();
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("messages that the user scrolls past while the chat opens are read", async () => {
  await fillPartlyRead(100, 60);
  openList();
  await vi.waitUntil(() => document.querySelector("[role=log]:not(.hidden)"), { interval: 5, timeout: 9000 });
  scroller().scrollTop += 1500;
  const readUntil = async () => (await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs;
  await expect.poll(readUntil).toBeGreaterThan(START + 65 * MINUTE);
});

test("after a fast scroll through hundreds of messages, all are read and the list stays at the end", async () => {
  await fillPartlyRead(1000, 100);
  const unread = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
  await expect.poll(unread).toBe(900);
  openList();
  await expect.element(unreadLine(540)).toBeInViewport();
  const fling = { x: 200, y: 300, yDistance: -60_000, speed: 60_000, gestureSourceType: "mouse" } as const;
  while (!inView().includes(1000)) await cdp().send("Input.synthesizeScrollGesture", fling);
  await expect.poll(unread).toBe(0);
  expect(inView().at(-1)).toBe(1000);
});

test("a new device opens the chat at the first message that was not read on others", async () => {
  await fillChat(100);
  await opened.kit.rooms.bulkSyncRooms([{ id: ROOM, name: "Garden", membership: "join", unreadCount: 40 }]);
  const unread = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
  await expect.poll(unread).toBe(40);
  vi.spyOn(opened.chat, "wasEverRead").mockReturnValue(true);
  const learn = () => opened.kit.rooms.markAsRead(ROOM, START + 60 * MINUTE, 40);
  vi.spyOn(opened.chat, "loadRoomMessages").mockImplementation(async () => void (await learn()));
  openList();
  await expect.element(message(/^Message 62\./)).toBeInViewport();
  expect(unread()).toBeGreaterThan(10);
});

test("a chat that was never read opens without the server, and is read after one frame", async () => {
  await fillChat(100);
  await opened.kit.rooms.bulkSyncRooms([{ id: ROOM, name: "Garden", membership: "join", unreadCount: 40 }]);
  const unread = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
  await expect.poll(unread).toBe(40);
  vi.spyOn(opened.chat, "loadRoomMessages").mockReturnValue(new Promise(() => {}));
  openList();
  await vi.waitUntil(() => document.querySelector("[role=log]:not(.hidden)"), { interval: 5, timeout: 9000 });
  await nextFrame();
  opened.chat.setActiveRoom(null);
  await expect.poll(unread).toBe(0);
});

test("when a gap before the shown messages is filled, the list goes to the first unread one, and the rest stays unread", async () => {
  await fillPartlyRead(100, 60);
  const unread = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
  await expect.poll(unread).toBe(40);
  const [after, before] = [START + 60 * MINUTE, START + 95 * MINUTE];
  await opened.kit.history.changeGaps(ROOM, () => [{ after, before, token: "gap" }]);
  const loading = Promise.withResolvers<void>();
  vi.spyOn(opened.chat, "loadRoomMessages").mockReturnValue(loading.promise);
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await opened.kit.history.changeGaps(ROOM, () => []);
  loading.resolve();
  await expect.element(message(/^Message 61\./)).toBeInViewport();
  await expect.poll(unread).toBeLessThan(40);
  expect(unread()).toBeGreaterThan(10);
});

test("sending below a gap leaves its messages unread; the button to the newest message marks them as read", async () => {
  await fillPartlyRead(160, 60);
  const unread = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
  await expect.poll(unread).toBe(100);
  const [after, before] = [START + 100 * MINUTE, START + 140 * MINUTE];
  const gap = { after, before, token: "gap" };
  await opened.kit.history.changeGaps(ROOM, () => [gap]);
  vi.spyOn(opened.chat, "loadRoomMessages").mockResolvedValue();
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  openList();
  const newest = page.getByRole("button", { name: /Return to latest/ });
  await expect.element(newest).toBeVisible();
  await opened.list.value!.showNewest(); // as after sending
  const readUntil = async () => (await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs;
  await expect.poll(readUntil).toBe(after);
  await opened.kit.history.changeGaps(ROOM, () => []);
  await expect.element(message(/^Message 101\./)).toBeInViewport();

  await opened.kit.history.changeGaps(ROOM, () => [{ ...gap, after: START + 120 * MINUTE }]);
  await newest.click();
  await expect.poll(unread).toBe(0);
  await opened.kit.history.changeGaps(ROOM, () => []);
  await expect.element(message(/^Message 160\./)).toBeInViewport();
  expect(unread()).toBe(0);
});

test("sending before a gap is found leaves its messages unread", async () => {
  await fillPartlyRead(10, 10);
  const older = { after: 0, before: START + MINUTE, token: "older" };
  await opened.kit.history.changeGaps(ROOM, () => [older]);
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  openList();
  await expect.element(message(/^Message 10\./)).toBeInViewport();
  const after = START + 10 * MINUTE;
  const missed = Array.from({ length: 100 }, (_, n) =>
    incoming({ content: `Missed ${n + 1}.`, timestamp: after + (n + 1) * MINUTE }),
  );
  const { eventWriter, history } = opened.kit;
  await eventWriter.writeMessages(missed.slice(40, 45));
  await expect.element(message("Missed 45.")).toBeInViewport();
  await opened.list.value!.showNewest(); // as after sending
  await history.changeGaps(ROOM, () => [{ after, before: missed[40].timestamp, token: "gap" }, older]);
  await expect.poll(() => rows()[0].textContent).toContain("Missed 41.");
  await eventWriter.writeMessages(missed.slice(45));
  await expect.element(message("Missed 100.")).toBeInTheDocument();

  await eventWriter.writeMessages(missed.slice(0, 40));
  await history.changeGaps(ROOM, () => [older]);
  await endComparison();
  await expect.element(message("Missed 1.")).toBeInViewport();
});

test("shows missed messages that others wrote before the user's last answer", async () => {
  await fillPartlyRead(10, 10);
  const answer = incoming({ content: "My answer", senderId: ME, timestamp: START + 90 * MINUTE });
  await endComparison();
  await opened.kit.eventWriter.writeMessage(answer);
  openList();
  await expect.element(message("My answer")).toBeInViewport();
  const missed = Array.from({ length: 40 }, (_, n) =>
    incoming({ content: `Missed ${n + 1}.`, timestamp: START + (n + 11) * MINUTE }),
  );
  await opened.kit.eventWriter.writeMessages(missed);
  await expect.element(message("Missed 1.")).toBeInViewport();
  await expect.element(message("Missed 40.")).not.toBeInViewport();
});

test("the scroll position is kept when a sent message moves to its time at the server", async () => {
  await fillChat(25);
  await opened.kit.eventWriter.writeMessage(
    incoming({ content: "Sent", senderId: ME, timestamp: START + 6.5 * MINUTE, eventId: "$sent" }),
  );
  openList();
  await expect.element(message(/^Message 25\./)).toBeInViewport();
  scroller().scrollTop -= 400;
  const row = await frame(
    () => {},
    () => rows().find(isInView)!,
  );
  const position = middleOf(row);
  await opened.kit.db.messages.where({ eventId: "$sent" }).modify({ timestamp: START + 25.5 * MINUTE });
  await expect.poll(() => rows().at(-1)!.textContent).toContain("Sent");
  expect(
    await frame(
      () => {},
      () => middleOf(row),
    ),
  ).toBeCloseTo(position);
});

test("the user can scroll up from the newest message at the moment when a row is added", async () => {
  await fillChat(100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  scroller().scrollTop -= 400;
  scroller().querySelector("ol")!.append(document.createElement("li")); // before the scroll event
  await nextFrame();
  await expect.element(message(/^Message 100\./)).not.toBeInViewport();
});

test("a message above an old unsent one is read once it was shown", async () => {
  await fillPartlyRead(100, 100);
  await endComparison();
  await opened.kit.db.messages
    .where("eventId")
    .equals(idOf(70))
    .modify({ eventId: null, senderId: ME, status: "failed" });
  const [after, before] = [START + 50 * MINUTE, START + 80 * MINUTE];
  await opened.kit.history.changeGaps(ROOM, () => [{ after, before, token: "gap" }]);
  vi.spyOn(opened.chat, "loadRoomMessages").mockResolvedValue();
  vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
  openList();
  await expect.element(message(/^Message 70\./)).toBeInViewport();
  const news = incoming();
  await opened.kit.eventWriter.writeMessage(news);
  const readUntil = async () => (await opened.kit.rooms.getRoom(ROOM))!.lastReadInboundTs;
  await expect.poll(readUntil).toBe(news.timestamp);
});

test("sending before the chat has opened does not skip the unread messages", async () => {
  await fillPartlyRead(100, 60);
  await endComparison();
  openList();
  await nextTick();
  await opened.list.value!.showNewest();
  await expect.element(unreadLine(24)).toBeInViewport();
});

test("shows missed messages that could be loaded only after another interruption", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  await opened.kit.history.changeGaps(ROOM, () => [{ after: START + 100 * MINUTE, before: Infinity }]);
  void say("The newest one");
  await expect.element(message("The newest one")).toBeInViewport();
  await new Promise((resolve) => setTimeout(resolve, 3000));
  const missed = Array.from({ length: 30 }, (_, n) =>
    incoming({ senderId: PEER, eventId: `$missed${n}`, timestamp: START + (101 + n) * MINUTE }),
  );
  await opened.kit.eventWriter.writeMessages(missed);
  await opened.kit.history.changeGaps(ROOM, () => []);
  await expect.element(unreadLine(31)).toBeInViewport();
});

test("after the newest message was shown offline, the list stops at the first missed one", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await opened.list.value!.showNewest();
  const missed = Array.from({ length: 30 }, (_, n) =>
    incoming({ senderId: PEER, eventId: `$missed${n}`, timestamp: START + (101 + n) * MINUTE }),
  );
  await endComparison();
  void opened.kit.eventWriter.writeMessages(missed);
  await expect.element(unreadLine(30)).toBeInViewport();
});

test("the line moves up to missed messages that are loaded later", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  const missed = Array.from({ length: 60 }, (_, n) => incoming({ timestamp: START + (101 + n) * MINUTE }));
  await opened.kit.history.changeGaps(ROOM, () => [{ after: START + 100 * MINUTE, before: Infinity }]);
  await opened.kit.eventWriter.writeMessages(missed.slice(20));
  await expect.element(unreadLine(40)).toBeInViewport();
  await opened.kit.eventWriter.writeMessages(missed.slice(0, 20));
  await opened.kit.history.changeGaps(ROOM, () => []);
  await expect.element(unreadLine(60)).toBeInViewport();
});

test("after sending offline, the list goes to the first missed message", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  await say("My answer", ME);
  await opened.list.value!.showNewest();
  await expect.element(message("My answer")).toBeInViewport();
  const missed = Array.from({ length: 40 }, (_, n) => incoming({ timestamp: START + (101 + n) * MINUTE }));
  await opened.kit.eventWriter.writeMessages(missed);
  await expect.element(unreadLine(40)).toBeInViewport();
});

test("a group change made on another device does not hide the missed messages before it", async () => {
  await fillPartlyRead(100, 100);
  openList();
  await expect.element(message(/^Message 100\./)).toBeInViewport();
  await endComparison();
  const missed = Array.from({ length: 40 }, (_, n) => incoming({ timestamp: START + (101 + n) * MINUTE }));
  const change = incoming({ senderId: ME, type: "system", timestamp: START + 141 * MINUTE });
  void Promise.all([...missed, change].map((one) => opened.kit.eventWriter.writeMessage(one)));
  await expect.element(unreadLine(40)).toBeInViewport();
});

test("shows missed messages although the list was shorter for a while", async () => {
  await fillPartlyRead(29, 29);
  openList();
  await expect.element(message(/^Message 29\./)).toBeInViewport();
  await endComparison();
  const [after, before] = [START + 2 * MINUTE, START + 20 * MINUTE];
  const miss = async () => {
    await opened.kit.history.changeGaps(ROOM, () => [{ after, before, token: "gap" }]);
    await expect.poll(() => rows().length).toBeLessThan(20);
    await nextFrame();
    for (let n = 1; n <= 40; n++) await say(`Missed ${n}.`);
    await opened.kit.history.changeGaps(ROOM, () => []);
  };
  void miss();
  await expect.element(message("Missed 1.")).toBeInViewport();
});

test("a cleared chat opens at its first new message, and is read once all were shown", async () => {
  await fillPartlyRead(112, 100, 7);
  const clearedAt = START + 100 * MINUTE;
  opened.kit.eventWriter.setClearedAtTs(ROOM, clearedAt);
  await opened.kit.messages.purgeBeforeTimestamp(ROOM, clearedAt);
  const unread = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
  await expect.poll(unread).toBe(7);
  openList();
  await expect.element(unreadLine(7)).toBeInViewport();
  const scrollOn = () => {
    scroller().scrollTop += 300;
    return unread();
  };
  await expect.poll(scrollOn, { interval: 200 }).toBe(0);
});

test("opens at the first unread message behind hundreds of group changes", async () => {
  await fillPartlyRead(260, 100, 6);
  const isChange = ({ timestamp }: { timestamp: number }) =>
    timestamp > START + 100 * MINUTE && timestamp <= START + 250 * MINUTE;
  await opened.kit.db.messages.filter(isChange).modify({ type: "system", senderId: PEER });
  await expect.poll(() => opened.chat.storedRoomMap.get(ROOM)?.unreadCount).toBe(6);
  openList();
  await expect.element(unreadLine(6)).toBeInViewport();
});

test("after rejoining a group, opens at the first message since then", async () => {
  await fillPartlyRead(310, 100);
  const joinedAt = START + 300.5 * MINUTE;
  const isUnreadable = ({ timestamp }: { timestamp: number }) =>
    timestamp > START + 100 * MINUTE && timestamp < joinedAt;
  await opened.kit.db.messages.filter(isUnreadable).modify({ decryptionStatus: "failed", senderId: PEER });
  await opened.chat.addRoom({ id: ROOM, name: "Lake house", isGroup: true, joinedAt });
  await expect.poll(() => opened.chat.storedRoomMap.get(ROOM)?.unreadCount).toBe(210);
  openList();
  await expect.element(unreadLine(6)).toBeInViewport();
});

test("opens at the first of many missed calls", async () => {
  await fillPartlyRead(100, 100, 20);
  const call = (n: number) =>
    incoming({
      type: "system",
      content: "",
      timestamp: START + (100 + n) * MINUTE,
      callInfo: { callId: `call ${n}`, callType: "voice", missed: true },
    });
  const calls = Array.from({ length: 20 }, (_, n) => opened.kit.eventWriter.toLocalMessage(call(n + 1)));
  await opened.kit.db.messages.bulkAdd(calls);
  await expect.poll(() => opened.chat.storedRoomMap.get(ROOM)?.unreadCount).toBe(20);
  openList();
  await expect.element(unreadLine(20)).toBeInViewport();
});

test("empty messages at the beginning of a chat do not keep it unread", async () => {
  await fillPartlyRead(10, 0.5, 7);
  for (const n of [1, 2, 3]) await edit(idOf(n), "");
  const unread = () => opened.chat.storedRoomMap.get(ROOM)?.unreadCount;
  await expect.poll(unread).toBe(7);
  openList();
  const scrollOn = () => {
    scroller().scrollTop += 300;
    return unread();
  };
  await expect.poll(scrollOn, { interval: 200 }).toBe(0);
});

test("messages are copied as plain text, and without a selection nothing is copied", async () => {
  await fillChat(2);
  await openList();
  await expect.element(message("Message 2")).toBeVisible();
  const copy = () => {
    const clipboardData = new DataTransfer();
    rows()[0].dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
    return clipboardData.types.map((type) => [type, clipboardData.getData(type)]);
  };
  expect(copy()).toEqual([]);
  getSelection()!.selectAllChildren(rows()[0]);
  expect(copy()).toEqual([["text/plain", "Message 1. Words that make it long enough for some lines."]]);
});
