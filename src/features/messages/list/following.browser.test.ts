/**
 * Where the list scrolls while it is open: at its end, it follows new messages, but it never scrolls past an unread one by itself. Only
 * the user does: by scrolling, with the button to the newest message, or by sending.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { cdp, page } from "vitest/browser";
import { incoming, ME, ROOM } from "#entities/chat/db/testSetup";
import { MINUTE } from "./testList";
import {
  addGap,
  burstOf,
  closeGap,
  edit,
  endComparison,
  expectForAWhile,
  fillChat,
  fillNeverRead,
  fillPartlyRead,
  hidePageForAWhile,
  idOf,
  jumpTo,
  main,
  messagesAfter,
  messageWith,
  newestButton,
  nextFrame,
  numbersInView,
  openAt,
  openAtResult,
  opened,
  openList,
  openReadChat,
  readUntil,
  receive,
  receiveMany,
  rows,
  scroller,
  setPageVisibility,
  showNewest,
  stopTimersOf,
  store,
  timeOf,
  unreadCount,
  unreadLine,
  useTestChat,
} from "./testChat";

useTestChat();

describe("at its end, the list follows new messages", () => {
  test("and keeps them above the emoji picker", async () => {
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

  test("at once, also when it is full", async () => {
    await openReadChat(400);
    while (rows().length < 290) await opened.chat.timeline.loadOlder();
    await store(burstOf(10));
    await expect.poll(() => rows().length).toBe(300);
    stopTimersOf(100); // the list can't wait for a gap to be filled
    await receive("One more");
    await expect.element(messageWith("One more")).toBeInViewport();
  });

  test("after a jump to the last message", async () => {
    await openReadChat();
    await jumpTo(100);
    await receive("News");
    await expect.element(messageWith("News")).toBeInViewport();
  });

  test("after a search result at its end, if no unread message is above the viewport", async () => {
    await fillPartlyRead(104, 102);
    await expect.poll(unreadCount).toBe(2);
    await endComparison();
    await openAtResult(104);
    await expect.poll(readUntil).toBe(timeOf(104));
    await receiveMany("News", 5);
    await expect.element(messageWith("News 5.")).toBeInViewport();
  });

  test("after a search result at its end that follows many messages of the user", async () => {
    await fillPartlyRead(100, 60, 0);
    await opened.kit.db.messages.filter(({ timestamp }) => timestamp > timeOf(60)).modify({ senderId: ME });
    await endComparison();
    await openAtResult(100);
    await receive("News");
    await expect.element(messageWith("News")).toBeInViewport();
  });

  test("after the user's answer to a text longer than the viewport", async () => {
    await openReadChat();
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

  test("after a text longer than the viewport was deleted", async () => {
    await openReadChat();
    await receive(`Long. ${"Words. ".repeat(500)}`);
    await expect.poll(() => scroller().scrollHeight - scroller().scrollTop).toBeGreaterThan(700);
    const [newest] = await opened.kit.messages.getMessages(ROOM, 1);
    await opened.kit.messages.softDelete(newest.eventId!);
    await expect.poll(() => scroller().scrollHeight - scroller().scrollTop).toBeLessThan(700);
    await receiveMany("News", 3);
    await expect.element(messageWith("News 3.")).toBeInViewport();
  });

  test("while the keyboard is open, also after a text that nearly fills the viewport", async () => {
    main().style.height = "300px";
    await openReadChat();
    await receive(`Lines.${"\n.".repeat(10)}`);
    const text = messageWith(/^Lines\./);
    await expect.element(text).toBeInViewport();
    await expect.poll(unreadCount).toBe(0);
    await expectForAWhile(() => expect(unreadCount()).toBe(0)); // the user has had time to look at it
    for (const n of [1, 2, 3]) {
      await receive(`News ${n}.`);
      await expect.element(messageWith(`News ${n}.`)).toBeInViewport();
    }
  });

  test("when a gap is found before them", async () => {
    await fillChat(100);
    await openAt(100);
    // has no effect, as when the next burst arrives before it ends
    vi.spyOn(opened.chat.timeline, "showNewest").mockImplementationOnce(nextFrame);
    await addGap(timeOf(80), timeOf(95));
    await expect.poll(() => [rows()[0]?.dataset.messageId, numbersInView().at(-1)]).toEqual([idOf(95), 100]);
  });

  test("when those that it had stopped at were read on another device", async () => {
    await openReadChat();
    setPageVisibility("hidden");
    const missed = messagesAfter(100, 60);
    await store(missed);
    await expect.element(unreadLine(60)).toBeInViewport();
    setPageVisibility("visible");
    await expect.poll(readUntil).toBeGreaterThan(timeOf(100));
    setPageVisibility("hidden");
    await opened.kit.rooms.markAsRead(ROOM, missed[29].timestamp, 30);
    await expect.element(unreadLine(30)).toBeInViewport();
    await opened.kit.rooms.markAsRead(ROOM, missed[59].timestamp, 0);
    await expect.element(messageWith("Missed 60.")).toBeInViewport();
    setPageVisibility("visible");
    await receive("News");
    await expect.element(messageWith("News")).toBeInViewport();
  });

  test("when the keyboard closes, and all unread ones fit into the viewport", async () => {
    main().style.height = "300px";
    await openReadChat();
    await store(messagesAfter(100, 8));
    await expect.element(unreadLine(8)).toBeInViewport();
    await expect.element(messageWith("Missed 8.")).not.toBeInViewport();
    main().style.height = "600px";
    await expect.element(messageWith("Missed 8.")).toBeInViewport();
    await expect.element(unreadLine(8)).toBeInViewport();
    await expect.poll(readUntil).toBe(timeOf(108));
    await receiveMany("News", 4);
    await expect.element(messageWith("News 4.")).toBeInViewport();
  });
});

describe("the list never scrolls past an unread message by itself", () => {
  test("but stops at the first one of a burst that doesn't fit into the viewport", async () => {
    await openReadChat();
    await Promise.all(Array.from({ length: 60 }, (_, i) => receive(`Burst ${i + 1}.`)));
    await expect.element(messageWith("Burst 60.")).toBeInTheDocument();
    await expect.element(messageWith("Burst 1.")).toBeInViewport();
    expect(messageWith("Burst 60.").element().getBoundingClientRect().top).toBeGreaterThan(600);
  });

  test("while the user is away from the visible page", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    onTestFinished(() => void vi.useRealTimers());
    await openReadChat();
    const before = await readUntil();
    vi.advanceTimersByTime(10 * MINUTE);
    for (let n = 1; n <= 40; n++) {
      await receive(`Missed ${n}.`);
      if (n % 20 === 0) await expectForAWhile(async () => expect(await readUntil()).toBe(before));
    }
    await expect.element(messageWith("Missed 40.")).toBeInTheDocument();
    await expect.element(messageWith("Missed 1.")).toBeInViewport();
    dispatchEvent(new Event("pointermove"));
    await expect.poll(readUntil).toBeGreaterThan(before);
    await expect.element(messageWith("Missed 1.")).toBeInViewport();
  });

  describe("that arrived while the page was hidden", () => {
    test("after a search result and the newest message", async () => {
      await fillPartlyRead(100, 100);
      await openAtResult(95);
      await showNewest();
      await endComparison();
      await hidePageForAWhile();
      await expect.element(unreadLine(20)).toBeInViewport();
    });

    test("after an unsent message", async () => {
      await openReadChat();
      await receive("Mine", ME);
      const waiting = { eventId: null, status: "pending", timestamp: Date.now() } as const;
      await opened.kit.db.messages.where("eventId").equals("$Mine").modify(waiting);
      await expect.element(messageWith("Mine")).toBeInViewport();
      await showNewest();
      await hidePageForAWhile();
      await expect.element(unreadLine(20)).toBeInViewport();
    });

    test("unless it was read on another device", async () => {
      await openReadChat();
      setPageVisibility("hidden");
      const missed = messagesAfter(100, 5);
      await store(missed);
      await expect.element(unreadLine(5)).toBeInTheDocument();
      await opened.kit.rooms.markAsRead(ROOM, missed[2].timestamp, 2);
      await expect.element(unreadLine(2)).toBeInTheDocument();
      await opened.kit.rooms.markAsRead(ROOM, missed[4].timestamp, 0);
      await expect.element(page.getByText(/unread message/)).not.toBeInTheDocument();
      setPageVisibility("visible");
      await expect.element(messageWith("Missed 5.")).toBeInViewport();
    });

    test("unless another device reads it while the list looks for it", async () => {
      await openReadChat();
      setPageVisibility("hidden");
      const missed = messagesAfter(100, 5);
      await store(missed);
      await expect.element(unreadLine(5)).toBeInTheDocument();
      const { findFirstUnread } = opened.chat;
      const lookUp = vi.spyOn(opened.chat, "findFirstUnread").mockImplementationOnce(async (roomId) => {
        const first = await findFirstUnread(roomId);
        await opened.kit.rooms.markAsRead(ROOM, missed[4].timestamp, 0);
        await expect.poll(() => opened.chat.getReadMarker(ROOM)).toBe(missed[4].timestamp);
        return first;
      });
      await opened.kit.rooms.markAsRead(ROOM, missed[2].timestamp, 2);
      await expect.poll(() => lookUp.mock.settledResults[0]?.type).toBe("fulfilled");
      await expect.element(page.getByText(/unread message/)).not.toBeInTheDocument();
    });
  });

  describe("that was missed, and is loaded later", () => {
    test("after the newest message was shown offline", async () => {
      await fillPartlyRead(100, 100);
      await openAt(100);
      await showNewest();
      const missed = messagesAfter(100, 30);
      await endComparison();
      void store(missed);
      await expect.element(unreadLine(30)).toBeInViewport();
    });

    test("after the user has sent a message offline", async () => {
      await openReadChat();
      await receive("My answer", ME);
      await showNewest();
      await expect.element(messageWith("My answer")).toBeInViewport();
      await store(messagesAfter(100, 40));
      await expect.element(unreadLine(40)).toBeInViewport();
    });

    test("before the user's last answer", async () => {
      await fillPartlyRead(10, 10);
      const answer = incoming({ content: "My answer", senderId: ME, timestamp: timeOf(90) });
      await endComparison();
      await opened.kit.eventWriter.writeMessage(answer);
      openList();
      await expect.element(messageWith("My answer")).toBeInViewport();
      await store(messagesAfter(10, 40));
      await expect.element(messageWith("Missed 1.")).toBeInViewport();
      await expect.element(messageWith("Missed 40.")).not.toBeInViewport();
    });

    test("before a group change that the user made on another device", async () => {
      await openReadChat();
      const change = incoming({ senderId: ME, type: "system", timestamp: timeOf(141) });
      void Promise.all([...messagesAfter(100, 40), change].map((one) => opened.kit.eventWriter.writeMessage(one)));
      await expect.element(unreadLine(40)).toBeInViewport();
    });

    test("in a chat that was never read before", async () => {
      await fillNeverRead();
      await openAt(100);
      await endComparison();
      await expect.poll(readUntil).toBe(timeOf(100));
      await store(messagesAfter(100, 40));
      await expect.element(unreadLine(40)).toBeInViewport();
      expect(await readUntil()).toBeLessThan(timeOf(140));
    });

    test("above others that the list has stopped at", async () => {
      await openReadChat();
      const missed = messagesAfter(100, 60);
      await addGap(timeOf(100));
      await store(missed.slice(20));
      await expect.element(unreadLine(40)).toBeInViewport();
      await store(missed.slice(0, 20));
      await closeGap();
      await expect.element(unreadLine(60)).toBeInViewport();
    });

    test("after another interruption", async () => {
      await openReadChat();
      await addGap(timeOf(100));
      void receive("The newest one");
      await expect.element(messageWith("The newest one")).toBeInViewport();
      await expectForAWhile(async () => expect(await readUntil()).toBe(timeOf(100)));
      await store(messagesAfter(100, 30));
      await closeGap();
      await expect.element(unreadLine(31)).toBeInViewport();
    });

    test("after the list was shorter for a while", async () => {
      await openReadChat(29);
      await addGap(timeOf(2), timeOf(20));
      await expect.poll(() => rows().length).toBeLessThan(20);
      await nextFrame();
      await store(messagesAfter(29, 40)); // at once: the list would follow messages that arrive one after the other
      await closeGap();
      await expect.element(messageWith("Missed 1.")).toBeInViewport();
    });

    test("when the keyboard closes at the same time", async () => {
      main().style.height = "300px";
      await openReadChat();
      await store(messagesAfter(100, 20));
      main().style.height = "600px";
      scroller().getBoundingClientRect(); // a page that measures anything has the browser scroll at once
      await nextFrame();
      await expect.element(unreadLine(20)).toBeInViewport();
    });
  });
});

describe("only the user goes past unread messages", () => {
  test("by scrolling, however fast: then all are read, and the list stays at the end", async () => {
    await fillPartlyRead(1000, 100);
    await expect.poll(unreadCount).toBe(900);
    openList();
    await expect.element(unreadLine(540)).toBeInViewport();
    const fling = { x: 200, y: 300, yDistance: -60_000, speed: 60_000, gestureSourceType: "mouse" } as const;
    while (!numbersInView().includes(1000)) await cdp().send("Input.synthesizeScrollGesture", fling);
    await expect.poll(unreadCount).toBe(0);
    expect(numbersInView().at(-1)).toBe(1000);
  });

  test("by sending: then all are read", async () => {
    await fillPartlyRead(100, 60);
    await endComparison();
    openList();
    await expect.element(unreadLine(24)).toBeInViewport();
    await receive("My answer", ME);
    await showNewest();
    await expect.element(messageWith("My answer")).toBeInViewport();
    await expect.poll(unreadCount).toBe(0);
  });

  test("with the button to the newest message: then all are read, and the list stops at those that arrive next", async () => {
    await fillPartlyRead(500, 400, 60);
    await endComparison();
    openList();
    await expect.element(unreadLine(60)).toBeInViewport();
    await newestButton().click();
    await expect.poll(readUntil).toBe(timeOf(499)); // the last one that isn't the user's own
    await expect.poll(() => numbersInView().at(-1)).toBe(500);
    await expect.poll(unreadCount).toBe(0);

    await hidePageForAWhile();
    await expect.element(unreadLine(20)).toBeInViewport();
  });

  describe("with the button to the newest message", () => {
    test("which scrolls smoothly to it although the unread line goes away and messages grow", async () => {
      await fillPartlyRead(500, 493, 4);
      await expect.poll(unreadCount).toBe(4);
      openList();
      await expect.element(unreadLine(4)).toBeInViewport();
      await newestButton().click();
      await edit(idOf(480), "Grown. ".repeat(400));
      await expect.poll(() => numbersInView().at(-1)).toBe(500);
    });

    test("which first leads back to the unread ones from above them", async () => {
      await fillPartlyRead(500, 300);
      await expect.poll(unreadCount).toBe(200);
      await endComparison();
      openList();
      await expect.element(unreadLine(120)).toBeInViewport();
      await jumpTo(20);
      await newestButton().click();
      await expect.poll(() => numbersInView()[0]).toBeGreaterThan(300);
      expect(numbersInView()[0]).toBeLessThan(320);
      expect(unreadCount()).toBe(100); // no more are counted
      await newestButton().click();
      await expect.poll(unreadCount).toBe(0);
      await expect.poll(() => numbersInView().at(-1)).toBe(500);
    });

    test("which first leads to those that have arrived since a jump", async () => {
      await fillPartlyRead(400, 400);
      await endComparison();
      await openAt(400);
      await jumpTo(300);
      const news = burstOf(40);
      await store(news);
      await newestButton().click();
      await expect.element(unreadLine(40)).toBeInViewport();
      await newestButton().click();
      await expect.poll(readUntil).toBe(news[39].timestamp);
    });

    test("which marks the rest as read after a jump and some scrolling", async () => {
      await fillPartlyRead(400, 340);
      await endComparison();
      openList();
      await expect.element(unreadLine(36)).toBeInViewport();
      await jumpTo(335);
      const scrollTo370 = () => {
        if (numbersInView().at(-1)! < 370) scroller().scrollTop += 100;
        return readUntil();
      };
      await expect.poll(scrollTo370).toBeGreaterThan(timeOf(367));
      await newestButton().click();
      await expect.poll(unreadCount).toBe(0);
    });
  });
});
