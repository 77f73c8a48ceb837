/**
 * What the list shows, and how it keeps the scroll position. Where it scrolls and what is read follows one rule, which has a test file for
 * each part:
 *
 * - `opening`: a chat opens at its first unread message, or at the newest one.
 * - `following`: at its end, the list follows new messages, but it never scrolls past an unread one by itself. Only the user does: by
 *   scrolling, with the button to the newest message, or by sending.
 * - `reading`: all messages up to the newest one that was in the viewport are read. The read marker never passes a gap in the history.
 */
import { describe, expect, test, vi } from "vitest";
import { cdp, page } from "vitest/browser";
import { incoming, ME, ROOM } from "#entities/chat/db/testSetup";
import { hexEncodeName } from "#entities/platform/hexName";
import {
  addGap,
  closeGap,
  edit,
  endComparison,
  expectForAWhile,
  fillChat,
  fillPartlyRead,
  idOf,
  inNextFrame,
  isInView,
  jumpTo,
  main,
  messageWith,
  newestButton,
  nextFrame,
  numbersInView,
  openAt,
  openAtResult,
  opened,
  openList,
  openReadChat,
  readInNextFrame,
  readUntil,
  receive,
  rows,
  scroller,
  setPageVisibility,
  stopTimersOf,
  store,
  timeOf,
  unreadCount,
  unreadLine,
  useTestChat,
} from "./testChat";

useTestChat();

const middleOf = (element: Element) => {
  const { top, height } = element.getBoundingClientRect();
  return top + height / 2;
};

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

describe("the list keeps its scroll position", () => {
  test("in every frame while messages load, arrive, grow and wrap", async () => {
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

    await jumpTo(300);
    expect(await largestJump(200, 120)).toBeLessThanOrEqual(1);
    expect(rows().length).toBeLessThanOrEqual(300);
  });

  test("with the first unread message at the top, while messages around it grow", async () => {
    await fillPartlyRead(200, 100);
    openList();
    await expect.element(unreadLine(60)).toBeInViewport();
    const topOfLine = () => unreadLine(60).element().getBoundingClientRect().top;
    const top = await readInNextFrame(topOfLine);
    for (const n of [102, 103, 98]) {
      const height = scroller().scrollHeight;
      await edit(idOf(n), "Grown. ".repeat(100));
      await expect.poll(() => scroller().scrollHeight).toBeGreaterThan(height);
      expect(Math.abs((await readInNextFrame(topOfLine)) - top)).toBeLessThanOrEqual(1);
    }
  });

  test("when the first unread message is deleted", async () => {
    await fillPartlyRead(200, 100);
    openList();
    await expect.element(unreadLine(60)).toBeInViewport();
    await expect.poll(readUntil).toBeGreaterThan(timeOf(102));
    await opened.kit.db.messages.where("eventId").equals(idOf(102)).delete();
    await expect.element(messageWith(/^Message 102\./)).not.toBeInTheDocument();
    await nextFrame();
    expect(numbersInView()).toContain(103);
  });

  test("when a sent message moves to its time at the server", async () => {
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

  test("when a message arrives after a text that is a little longer than the viewport", async () => {
    await openReadChat();
    await store([incoming({ content: `Long. ${"Words. ".repeat(150)}`, timestamp: Date.now() })]);
    const text = messageWith(/^Long\./);
    await expect.poll(() => text.element().getBoundingClientRect().height).toBeGreaterThan(600);
    await expect.poll(() => text.element().getBoundingClientRect().bottom).toBeLessThan(900);
    await expect.poll(unreadCount).toBe(0);
    const position = () => (text.element() as HTMLElement).offsetTop - scroller().scrollTop; // not moved by its animation
    const before = await readInNextFrame(position);
    await expectForAWhile(() => expect(position()).toBe(before)); // the user may be reading it
    await receive("Reply");
    await expect.element(messageWith("Reply")).toBeInTheDocument();
    expect(await readInNextFrame(position)).toBe(before);
  });

  test("when the keyboard opens and the unread line leaves the viewport", async () => {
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

  test("with a long text that was read, when the user deletes a line of the answer", async () => {
    await openReadChat();
    await receive(`Long. ${"Words. ".repeat(150)}`);
    await expect.poll(readUntil).toBeGreaterThan(timeOf(100));
    await expect.poll(async () => Date.now() - (await readUntil())).toBeGreaterThan(600); // the user may have read it
    const { offsetTop } = messageWith("Long.").element() as HTMLElement;
    const distance = () => scroller().scrollTop + scroller().clientHeight - offsetTop;
    main().style.height = "300px"; // the keyboard opens
    await nextFrame();
    main().style.height = "280px"; // the answer gets a second line
    await nextFrame();
    const before = distance();
    main().style.height = "300px";
    await nextFrame();
    expect(distance()).toBeCloseTo(before, 0);
  });

  test("near its end, when it gets shorter and the keyboard closes", async () => {
    main().style.height = "300px";
    await openReadChat();
    scroller().scrollTop -= 100;
    const distance = () => scroller().scrollHeight - scroller().clientHeight - scroller().scrollTop;
    expect(await readInNextFrame(distance)).toBeCloseTo(100, 0);
    await edit(idOf(96), "Short now");
    await expect.element(messageWith("Short now")).toBeInTheDocument();
    expect(await readInNextFrame(distance)).toBeCloseTo(100, 0);
    main().style.height = "600px";
    expect(await readInNextFrame(distance)).toBeCloseTo(100, 0);
  });

  test("far up after a jump, when another device reads the new messages while the window is hidden", async () => {
    await fillPartlyRead(500, 400);
    await endComparison();
    openList();
    await expect.element(unreadLine(60)).toBeInViewport();
    await expect.poll(readUntil).toBeGreaterThan(timeOf(400));
    await jumpTo(20);
    setPageVisibility("hidden");
    await opened.kit.rooms.markAsRead(ROOM, timeOf(500), 0);
    await expectForAWhile(() => expect(numbersInView()).toContain(20));
  });

  test("when the rest of a long message appears, below the button that shows it", async () => {
    await fillPartlyRead(100, 100); // the list would stop at the beginning of an unread text
    await edit(idOf(100), `Message 100. ${"word ".repeat(4000)}`);
    await openAt(100);
    const more = page.getByRole("button", { name: "Read more" });
    await expect.element(more).toBeInViewport();
    const row = rows().at(-1)!;
    const { top, height } = row.getBoundingClientRect();
    await more.click();
    await expect.poll(() => row.offsetHeight).toBeGreaterThan(2 * height);
    await nextFrame();
    expect(Math.abs(row.getBoundingClientRect().top - top)).toBeLessThanOrEqual(1);
    expect(document.activeElement).toBe(row);
  });

  test("unless the user scrolls, even at the moment when a row is added", async () => {
    await fillChat(100);
    await openAt(100);
    scroller().scrollTop -= 400;
    scroller().querySelector("ol")!.append(document.createElement("li")); // before the scroll event
    await nextFrame();
    await expect.poll(numbersInView).not.toContain(100);
  });
});

test("the user can scroll up slowly from a message at the end to which they have jumped", async () => {
  await fillPartlyRead(160, 60);
  await endComparison();
  await openAtResult(160);
  const distance = () => scroller().scrollHeight - scroller().clientHeight - scroller().scrollTop;
  await expect.poll(() => readInNextFrame(distance)).toBe(0);
  for (let n = 0; n < 5; n++) await inNextFrame(() => (scroller().scrollTop -= 1), distance);
  expect(await readInNextFrame(distance)).toBe(5);
});

describe("while messages are missing before the newest one", () => {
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

  test("the viewport does not get empty", async () => {
    await fillChat(100);
    await openAt(100);
    vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
    stopTimersOf(1000); // the grace period never ends
    await addGap(timeOf(100), timeOf(200));
    await receive("News");
    await expect.poll(() => opened.chat.timeline.messages.length).toBe(1);
    await nextFrame();
    expect(numbersInView().at(-1)).toBe(100);
    await closeGap();
    await expect.element(messageWith("News")).toBeInViewport();
    expect(rows().length).toBeGreaterThan(20);
  });

  test("a spinner is shown", async () => {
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
});

test("a jump centres the message, and the button to the newest message leads back", async () => {
  await fillChat(2000);
  await openAt(2000);
  for (let n = 0; n < 5; n++) await opened.chat.timeline.loadOlder(); // makes the list longer than it is after the jump
  const showingNewest = vi.spyOn(opened.chat.timeline, "showNewest");
  for (const n of [100, 110, 1990]) {
    await jumpTo(n);
    const row = rows().find((one) => one.dataset.messageId === idOf(n))!;
    expect(row.getAnimations({ subtree: true })).toHaveLength(1);
    await expect.poll(() => Math.abs(middleOf(row) - middleOf(scroller()))).toBeLessThanOrEqual(1);
  }
  expect(showingNewest).not.toHaveBeenCalled();
  await jumpTo(100);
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
  const firstJump = jumpTo(100);
  await expect.element(page.getByRole("status", { name: "Loading" })).toBeVisible();
  await jumpTo(1995);
  expect(page.getByRole("status", { name: "Loading" }).query()).toBeNull();
  loading.resolve();
  expect(await firstJump).toBe(false);
  expect(numbersInView()).toContain(1995);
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
