/** Where a chat opens: at its first unread message, or at the newest one if all are read. */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { nextTick } from "vue";
import { incoming, ME, PEER, ROOM } from "#entities/chat/db/testSetup";
import {
  addGap,
  endComparison,
  expectForAWhile,
  fillChat,
  fillNeverRead,
  fillPartlyRead,
  idOf,
  isInView,
  inNextFrame,
  jumpTo,
  messageWith,
  nextFrame,
  numbersInView,
  openAt,
  openAtResult,
  opened,
  openList,
  receive,
  rows,
  scroller,
  setPageVisibility,
  showNewest,
  signOut,
  stopLoading,
  timeOf,
  unreadCount,
  unreadLine,
  useTestChat,
  waitForFirstFrame,
} from "./testChat";

useTestChat();

describe("a chat opens at its first unread message", () => {
  test("with a line above it that counts the unread ones", async () => {
    await fillPartlyRead(500, 400, 60);
    await expect.poll(unreadCount).toBe(60);
    setPageVisibility("hidden"); // nothing is read meanwhile
    openList();
    await expect.element(unreadLine(60)).toBeInViewport();
    const line = unreadLine(60).element();
    expect(line.getBoundingClientRect().top - scroller().getBoundingClientRect().top).toBeLessThan(80);

    await endComparison();
    const unsynced = incoming({ senderId: PEER, eventId: "$unsynced", timestamp: timeOf(450.5) });
    await opened.kit.eventWriter.writeMessage(unsynced);
    opened.chat.initialSyncStatus = "ready";
    await expect.element(unreadLine(61)).toBeInViewport();
  });

  test("on a new device, at the first one that was not read on others", async () => {
    await fillNeverRead();
    vi.spyOn(opened.chat, "wasEverRead").mockReturnValue(true);
    // the server has the read marker of the other devices
    vi.spyOn(opened.chat, "loadRoomMessages").mockImplementation(async () => {
      await opened.kit.rooms.markAsRead(ROOM, timeOf(60), 40);
    });
    await openAt(62); // message 61 is the user's own
    expect(unreadCount()).toBeGreaterThan(10);
  });

  test("behind hundreds of group changes", async () => {
    await fillPartlyRead(260, 100, 6);
    const isChange = ({ timestamp }: { timestamp: number }) => timestamp > timeOf(100) && timestamp <= timeOf(250);
    await opened.kit.db.messages.filter(isChange).modify({ type: "system", senderId: PEER });
    await expect.poll(unreadCount).toBe(6);
    openList();
    await expect.element(unreadLine(6)).toBeInViewport();
  });

  test("after the user has rejoined a group, at the first one since then", async () => {
    await fillPartlyRead(310, 100);
    const joinedAt = timeOf(300.5);
    const isUnreadable = ({ timestamp }: { timestamp: number }) => timestamp > timeOf(100) && timestamp < joinedAt;
    await opened.kit.db.messages.filter(isUnreadable).modify({ decryptionStatus: "failed", senderId: PEER });
    await opened.chat.addRoom({ id: ROOM, name: "Lake house", isGroup: true, joinedAt });
    await expect.poll(unreadCount).toBe(210);
    openList();
    await expect.element(unreadLine(6)).toBeInViewport();
  });

  test("after the user has rejoined a group, also if the disk is full", async () => {
    await fillPartlyRead(140, 100);
    await endComparison();
    vi.spyOn(opened.kit.rooms, "bulkSyncRooms").mockRejectedValue(new DOMException("full", "QuotaExceededError"));
    await opened.chat.addRoom({ id: ROOM, name: "Lake house", isGroup: true, joinedAt: timeOf(130.5) });
    openList();
    await waitForFirstFrame();
    expect(numbersInView()).toContain(132);
  });

  test("or at the first of many missed calls", async () => {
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

  test("also if the user sends a message before the list is shown", async () => {
    await fillPartlyRead(100, 60);
    await endComparison();
    openList();
    await nextTick();
    await showNewest();
    await expect.element(unreadLine(24)).toBeInViewport();
  });
});

describe("a chat without unread messages opens at the newest one", () => {
  test("if the user has read all", async () => {
    await fillPartlyRead(500, 500);
    openList();
    await waitForFirstFrame();
    expect(numbersInView().at(-1)).toBe(500);
  });

  test("if it was never read on any device: then all messages are read after one frame, also without the server", async () => {
    await fillNeverRead();
    vi.spyOn(opened.chat, "loadRoomMessages").mockReturnValue(new Promise(() => {}));
    openList();
    await waitForFirstFrame();
    await nextFrame();
    expect(numbersInView().at(-1)).toBe(100);
    opened.chat.setActiveRoom(null);
    await expect.poll(unreadCount).toBe(0);
  });

  test("and looks for unread ones only once while its messages can't be loaded", async () => {
    stopLoading();
    openList();
    await waitForFirstFrame();
    const lookUp = vi.spyOn(opened.chat, "findFirstUnread");
    await expectForAWhile(() => expect(lookUp).not.toHaveBeenCalled());
  });

  test("and lets the user scroll up, also if many own messages and an old unsent one are the last", async () => {
    await fillPartlyRead(100, 60, 0);
    await opened.kit.db.messages.filter(({ timestamp }) => timestamp > timeOf(60)).modify({ senderId: ME });
    const unsent = { eventId: null, senderId: ME, status: "failed" as const };
    await opened.kit.db.messages.where("eventId").equals(idOf(45)).modify(unsent);
    await endComparison();
    await addGap(timeOf(40), timeOf(50));
    stopLoading();
    await openAt(45);
    await nextFrame();
    const { scrollTop } = scroller();
    for (let step = 0; step < 20; step++)
      await inNextFrame(
        () => (scroller().scrollTop -= 10),
        () => {},
      );
    expect(scroller().scrollTop).toBe(scrollTop - 200);
  });
});

describe("a chat opens elsewhere only if the user has chosen a message there", () => {
  test.each([100, 1000])("such as a search result: the last of %i messages, most of them unread", async (count) => {
    await fillPartlyRead(count, 40);
    await openAtResult(count);
    await expectForAWhile(() => {
      expect(numbersInView()).toContain(count);
      expect(unreadCount()).toBe(count - 40);
    });
  });

  test("also below an unread text that is longer than the viewport", async () => {
    await fillPartlyRead(100, 100);
    await receive(`Long. ${"Words. ".repeat(150)}`);
    await receive("Short");
    await opened.kit.rooms.setUnreadCount(ROOM, 2);
    await expect.poll(unreadCount).toBe(2);
    await endComparison();
    opened.chat.openAtMessage(ROOM, "$Short");
    await waitForFirstFrame();
    await expectForAWhile(() => expect(isInView(messageWith("Short").element())).toBe(true));
  });

  test("and then another one, until the user sends a message", async () => {
    await fillChat(2000);
    for (const n of [100, 1500]) {
      opened.chat.openAtMessage(ROOM, idOf(n));
      await expect.poll(numbersInView).toContain(n);
    }
    await showNewest();
    await expect.poll(() => rows().find(({ tabIndex }) => !tabIndex)?.dataset.messageId).toBe(idOf(2000));
  });

  test("even while the chat is opening", async () => {
    await fillPartlyRead(400, 390);
    openList();
    await expect.poll(() => opened.list.value).toBeTruthy();
    await jumpTo(50);
    await waitForFirstFrame(); // the list has waited for the first unread message
    await expectForAWhile(() => expect(numbersInView()).toContain(50));
  });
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
  await signOut();
  loading.resolve();
  await expectForAWhile(() => expect(onError).not.toHaveBeenCalled());
});
