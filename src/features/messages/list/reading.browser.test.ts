/**
 * Which messages are read: all up to the newest one that was in the viewport. The chat has one read marker for them, which never passes
 * a gap in the history, since messages that nobody has seen may be missing there.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { effectScope, ref } from "vue";
import { incoming, ME, ROOM } from "#entities/chat/db/testSetup";
import { usePageCover } from "#shared/lib/page/pageCover";
import {
  addGap,
  burstOf,
  closeGap,
  edit,
  endComparison,
  expectForAWhile,
  fillPartlyRead,
  idOf,
  messagesAfter,
  messageWith,
  newestButton,
  numbersInView,
  openAt,
  openAtResult,
  opened,
  openList,
  openReadChat,
  readUntil,
  receive,
  rows,
  scroller,
  setPageVisibility,
  showNewest,
  stopLoading,
  store,
  timeOf,
  unreadCount,
  unreadLine,
  useTestChat,
  waitForFirstFrame,
} from "./testChat";
import { MINUTE } from "./testList";

useTestChat();

/** Scrolls down a little, and returns how many messages are unread. */
function scrollOn(): number | undefined {
  scroller().scrollTop += 300;
  return unreadCount();
}

describe("all messages up to the newest one that was in the viewport are read", () => {
  test("once the page is visible", async () => {
    await fillPartlyRead(500, 400);
    setPageVisibility("hidden");
    openList();
    await expect.element(unreadLine(60)).toBeInViewport();
    await expectForAWhile(async () => expect(await readUntil()).toBe(timeOf(400)));
    setPageVisibility("visible");
    await expect.poll(readUntil).toBeGreaterThan(timeOf(400));
    expect(await readUntil()).toBeLessThanOrEqual(timeOf(numbersInView().at(-1)!));
  });

  test("but not because the list gets shorter while the page is hidden", async () => {
    await openReadChat();
    const before = await readUntil();
    setPageVisibility("hidden");
    const missed = messagesAfter(100, 5);
    await store(missed);
    await expect.element(messageWith("Missed 5.")).toBeInViewport();
    scroller().lastElementChild!.querySelector("li:last-of-type")!.remove();
    void scroller().scrollTop; // has the browser scroll before the list knows
    await expectForAWhile(async () => expect(await readUntil()).toBe(before));
  });

  test("once the user returns to the window after a break, also without moving the mouse", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    onTestFinished(() => void vi.useRealTimers());
    await openReadChat();
    const before = await readUntil();
    vi.advanceTimersByTime(10 * MINUTE);
    await receive("News");
    dispatchEvent(new Event("focus"));
    await expect.poll(readUntil).toBeGreaterThan(before);
  });

  test("once the photo or call in front of them is closed", async () => {
    await openReadChat();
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

  test("also those that the user scrolls past while the chat opens", async () => {
    await fillPartlyRead(100, 60);
    openList();
    await waitForFirstFrame();
    scroller().scrollTop += 1500;
    await expect.poll(readUntil).toBeGreaterThan(timeOf(65));
  });

  test("also above an old unsent one", async () => {
    await fillPartlyRead(100, 100);
    await endComparison();
    await opened.kit.db.messages
      .where("eventId")
      .equals(idOf(70))
      .modify({ eventId: null, senderId: ME, status: "failed" });
    await addGap(timeOf(50), timeOf(80));
    stopLoading();
    await openAt(70);
    const news = incoming();
    await opened.kit.eventWriter.writeMessage(news);
    await expect.poll(readUntil).toBe(news.timestamp);
  });

  test("also in a chat that was cleared", async () => {
    await fillPartlyRead(112, 100, 7);
    const clearedAt = timeOf(100);
    opened.kit.eventWriter.setClearedAtTs(ROOM, clearedAt);
    await opened.kit.messages.purgeBeforeTimestamp(ROOM, clearedAt);
    await expect.poll(unreadCount).toBe(7);
    openList();
    await expect.element(unreadLine(7)).toBeInViewport();
    await expect.poll(scrollOn).toBe(0);
  });

  test("also in a chat that begins with empty messages", async () => {
    await fillPartlyRead(10, 0.5, 7);
    for (const n of [1, 2, 3]) await edit(idOf(n), "");
    await expect.poll(unreadCount).toBe(7);
    openList();
    await expect.poll(scrollOn).toBe(0);
  });
});

describe("the read marker never passes a gap in the history", () => {
  test("until the messages in the gap were loaded and shown", async () => {
    await openReadChat();
    vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
    const burst = burstOf(30);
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

  test("and then reaches the messages before it that were shown, also if the user has gone on", async () => {
    await openReadChat();
    const burst = burstOf(60);
    await addGap(burst[0].timestamp);
    await store([...burst.slice(0, 6), ...burst.slice(26)]);
    await expect.element(messageWith("Burst 5.")).toBeInViewport();
    await expect.poll(readUntil).toBe(burst[0].timestamp);
    scroller().scrollTop += 700;
    await expect.element(messageWith("Burst 5.")).not.toBeInViewport();
    await store(burst.slice(6, 26));
    await closeGap();
    await expect.poll(readUntil).toBeGreaterThanOrEqual(burst[5].timestamp);
    expect(await readUntil()).toBeLessThan(burst[6].timestamp);
  });

  test("when the user waits behind it: the list then goes back to the first unread message", async () => {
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

  test("when the user scrolls on from a search result behind it", async () => {
    await fillPartlyRead(160, 60);
    await addGap(timeOf(100), timeOf(140));
    stopLoading();
    await openAtResult(150);
    scroller().scrollTop += 100;
    await expectForAWhile(async () => expect(await readUntil()).toBeLessThanOrEqual(timeOf(100)));
  });

  test("when the user scrolls on from a search result, until it is known that no message is missing", async () => {
    await fillPartlyRead(400, 350);
    await opened.kit.db.rooms.update(ROOM, { joinedUpTo: timeOf(360) }); // a gap may begin there
    vi.spyOn(opened.chat, "loadRoomMessages").mockResolvedValue();
    await openAtResult(385);
    scroller().scrollTop += 100;
    await expect.poll(readUntil).toBe(timeOf(360));
    await endComparison();
    await expect.poll(readUntil).toBeGreaterThan(timeOf(380));
  });

  test("when the user sends a message before the gap is found", async () => {
    await fillPartlyRead(10, 10);
    const older = { after: 0, before: timeOf(1), token: "older" };
    const { history } = opened.kit;
    await history.changeGaps(ROOM, () => [older]);
    vi.spyOn(opened.chat.timeline, "loadOlder").mockResolvedValue();
    await openAt(10);
    const missed = messagesAfter(10, 100);
    await store(missed.slice(40, 45));
    await expect.element(messageWith("Missed 45.")).toBeInViewport();
    await showNewest();
    await history.changeGaps(ROOM, () => [{ after: timeOf(10), before: missed[40].timestamp, token: "gap" }, older]);
    await expect.poll(() => rows()[0].textContent).toContain("Missed 41.");
    await store(missed.slice(45));
    await expect.element(messageWith("Missed 100.")).toBeInTheDocument();

    await store(missed.slice(0, 40));
    await history.changeGaps(ROOM, () => [older]);
    await endComparison();
    await expect.element(messageWith("Missed 1.")).toBeInViewport();
  });

  test("when the user sends a message behind it; only the button to the newest message marks all as read", async () => {
    await fillPartlyRead(160, 60);
    await expect.poll(unreadCount).toBe(100);
    await addGap(timeOf(100), timeOf(140));
    stopLoading();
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
});
