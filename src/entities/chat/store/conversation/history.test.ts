import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { forgetClient, group, open, readAll, sees, texts, write } from "../testConversations";
import { afterAll, afterEach, expect, it, vi } from "vitest";

const { Dexie } = await import("dexie");
const { hexEncodeName } = await import("#entities/platform/hexName");
const { fetchRecentMessages, loadRoomMessages } = await import("./loadHistory");
const { setActiveRoom } = await import("./openRoom");
const { markRoomAsRead } = await import("../reading/moveReadMarker");
const { sleep } = await import("#shared/lib/async/timeout");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(async () => {
  await endAll();
  vi.unstubAllGlobals();
});
afterAll(() => server.close());

it("fills the gap after a burst of messages, in the open room and in others", async () => {
  const { anna, roomId, say } = await group();
  const before = await say(3);
  await open(anna, roomId);
  await sees(anna, before);

  server.controls.delay("/sync", 500, 2);
  const burst = await say(70);
  await sees(anna, [...before, ...burst]);

  anna.run(() => setActiveRoom(anna.state, null));
  server.controls.delay("/sync", 500, 2);
  const second = await say(60);
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0].content === second.at(-1));
  await open(anna, roomId);
  await expect.poll(() => texts(anna).at(-1)).toBe(second.at(-1));
  expect(await readAll(anna, "Older")).toEqual([...before, ...burst, ...second]);
});

/** Closes a member's page, has `count` messages sent, and signs the member in again. The first sync is delayed by `syncDelayMs`. */
async function restartAfterMissing(count: number, syncDelayMs = 3000) {
  const { anna, ben, roomId, say } = await group();
  const before = await say(2);
  await open(anna, roomId);
  await sees(anna, before);
  await anna.client.client!.store.save(true);
  await anna.close();
  const missed = await say(count);
  await ben.close();
  server.controls.delay("/sync", syncDelayMs, 1);
  const later = await signIn({ address: anna.address });
  return { later, roomId, before, missed };
}

it("shows messages that were sent while the page was closed, even if the room is opened before the first sync ends", async () => {
  const { later, roomId, before, missed } = await restartAfterMissing(3);
  await open(later, roomId);
  await sees(later, before);
  await sees(later, [...before, ...missed]);
});

/** Collects the texts of notifications. The page is in the background from now on. */
function collectNotifications(): string[] {
  const notifications: string[] = [];
  class FakeNotification extends EventTarget {
    static permission = "granted";
    constructor(_title: string, { body }: NotificationOptions) {
      super();
      notifications.push(body!);
    }
  }
  vi.stubGlobal("Notification", FakeNotification);
  vi.stubGlobal("document", Object.assign(new EventTarget(), { hasFocus: () => false }));
  return notifications;
}

/** A notification waits this long for the name of the sender. */
const untilNameTimeout = () => new Promise((resolve) => setTimeout(resolve, 3500));

it.each([0, 3000])(
  "notifies of the last missed message after a start in the background; first sync after %s ms",
  async (ms) => {
    const notifications = collectNotifications();
    const { missed } = await restartAfterMissing(3, ms);
    await expect.poll(() => notifications.at(-1)).toBe(missed.at(-1));
  },
);

it("does not notify of older messages on a new device", async () => {
  const { anna, ben, say } = await group();
  await say(3);
  await Promise.all([anna.close(), ben.close()]);
  await untilNameTimeout(); // for the notifications of the messages above
  const notifications = collectNotifications();
  await signIn({ address: anna.address, device: "new" });
  await untilNameTimeout();
  expect(notifications).toEqual([]);
});

it("does not notify of missed messages that were read on another device", async () => {
  const { anna, ben, roomId, say } = await group();
  const phone = anna.client.client!;
  await phone.store.save(true);
  await anna.close();
  const read = await ben.client.sendText(roomId, "read");
  await phone.setRoomReadMarkersHttpRequest(roomId, read, read);
  const [unread] = await say(1);
  await ben.close();
  const notifications = collectNotifications();
  server.controls.delay("/sync", 500, 1);
  await signIn({ address: anna.address });
  await expect.poll(() => notifications).toContain(unread);
  expect(notifications).not.toContain("read");
});

it("loads missed messages with one request, even if the room is opened before the first sync ends", async () => {
  const { later, roomId, before, missed } = await restartAfterMissing(75);
  const pages = vi.spyOn(later.client, "fetchHistory");
  await open(later, roomId);
  await until(async () => (await later.kit.db.messages.count()) >= before.length + missed.length);
  expect(pages).toHaveBeenCalledTimes(1);
});

it("stores every message that was sent while the client was replaced", async () => {
  const { anna, say } = await group();
  await say(1);
  anna.client.client!.stopClient();
  const missed = await say(3);
  await anna.run(() => anna.client.init());
  await until(async () => {
    const stored = (await anna.kit.db.messages.toArray()).map(({ content }) => content);
    return missed.every((text) => stored.includes(text));
  }, 10_000);
});

it("loads missed messages of the open room without the user, retrying when requests fail", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(3);
  await open(anna, roomId);
  await sees(anna, said);
  server.controls.fail("/messages", 503, "M_UNKNOWN", 2);
  server.controls.delay("/sync", 500, 2);
  said.push(...(await say(70)));
  await sees(anna, said);
});

it("fills the gap after a burst that arrives while a page of history is loaded", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(3);
  const fetchHistory = anna.client.fetchHistory.bind(anna.client);
  for (const _ of ["the first load", "a later one"]) {
    anna.client.fetchHistory = async (...given) => {
      const page = await fetchHistory(...given);
      anna.client.fetchHistory = fetchHistory;
      server.controls.delay("/sync", 500, 2);
      said.push(...(await say(30)));
      await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0]?.content === said.at(-1));
      return page;
    };
    await open(anna, roomId);
    await expect.poll(() => texts(anna).at(-1)).toBe(said.at(-1));
    await readAll(anna, "Older");
    await sees(anna, said); // a slow machine shows the newest messages first
    anna.run(() => setActiveRoom(anna.state, null));
    await anna.kit.history.changeGaps(roomId, () => [{ after: 1, before: Infinity }]); // as after a start
  }
});

it.each(["after a start", "after a new client within the page"])(
  "shows the whole history of a chat that was not opened %s",
  async (when) => {
    const { anna, roomId, say } = await group();
    const said = await say(3);
    await open(anna, roomId);
    await sees(anna, said);
    anna.run(() => setActiveRoom(anna.state, null));
    if (when === "after a start") await anna.close();
    else anna.client.destroy();
    said.push(...(await say(60)));
    const later = when === "after a start" ? await signIn({ address: anna.address }) : anna;
    if (later === anna) await anna.run(() => anna.client.init());
    await until(async () => (await later.kit.messages.getMessages(roomId, 1))[0].content === said.at(-1));
    await later.close();
    said.push(...(await say(when === "after a start" ? 6 : 3)));
    const last = await signIn({ address: anna.address });
    await open(last, roomId);
    await expect.poll(() => texts(last).slice(-20)).toEqual(said.slice(-20));
    expect(await readAll(last, "Older")).toEqual(said);
  },
);

it("shows messages that an older version has stored while the server fails, and then loads the missing ones", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(150);
  await open(anna, roomId);
  await expect.poll(() => texts(anna).at(-1)).toBe(said.at(-1));
  expect(await readAll(anna, "Older")).toEqual(said);
  await anna.run(() => markRoomAsRead(anna.state, roomId)); // unread messages would be loaded at once
  await until(async () => !(await anna.kit.rooms.getRoom(roomId))!.unreadCount);
  const { db } = anna.kit;
  const lost = said.slice(20, 40);
  await db.messages.filter(({ content }) => lost.includes(content)).delete();
  await db.messages.toCollection().modify({ isTraced: undefined });
  await anna.close();
  const again = await signIn({ address: anna.address });
  await open(again, roomId); // its newest page is compared
  server.controls.fail("/messages", 503, "M_UNKNOWN", Infinity);
  const kept = said.filter((text) => !lost.includes(text));
  for (let n = 0; n < 9; n++) await again.run(() => again.timeline.loadOlder());
  await sees(again, kept);
  const old = (await again.kit.messages.getMessages(roomId, 200)).find(({ content }) => content === said[60])!;
  expect(await again.run(() => again.timeline.showAround(old.eventId!))).toBe("shown");
  expect(texts(again)).toContain(said[59]);

  server.controls.clearFaults();
  await again.run(() => again.timeline.showNewest());
  await readAll(again, "Older");
  await sees(again, said);
});

it("shows messages from before an absence in which many were sent", async () => {
  const { anna, ben, roomId, say } = await group();
  await ben.client.sendStateEvent(roomId, "m.room.history_visibility", { history_visibility: "joined" });
  const before = await say(3);
  await anna.client.leaveRoom(roomId);
  await say(120);
  await anna.client.joinRoom(roomId);
  const after = await say(3);
  const tablet = await signIn({ address: anna.address, device: "-tablet" });
  await open(tablet, roomId);
  await expect.poll(() => texts(tablet).at(-1)).toBe(after.at(-1));
  expect(await readAll(tablet, "Older")).toEqual([...before, ...after]);
});

it("shows messages that were sent before the user came back to a room that the client had forgotten", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(3);
  await open(anna, roomId);
  await sees(anna, said);
  anna.run(() => setActiveRoom(anna.state, null));
  await anna.client.leaveRoom(roomId);
  await anna.client.forgetRoom(roomId);
  said.push(...(await say(20)));
  await anna.client.joinRoom(roomId);
  said.push(...(await say(1)));
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0].content === said.at(-1));
  await open(anna, roomId);
  await sees(anna, said);
});

it("shows messages that were sent in a burst before the user was removed from a group, also after a restart", async () => {
  const { anna, ben, roomId, say } = await group();
  const said = await say(3);
  await open(anna, roomId);
  await sees(anna, said);
  server.controls.delay("/sync", 500, 2);
  said.push(...(await say(20)));
  await ben.client.kick(roomId, anna.userId, "");
  await until(async () =>
    (await anna.kit.messages.getMessages(roomId, 2)).some(({ content }) => content === said.at(-1)),
  );
  await anna.run(() => fetchRecentMessages(anna.state, roomId)); // as a load that was retried since
  await anna.close();
  const later = await signIn({ address: anna.address });
  await later.client.joinRoom(roomId);
  said.push(...(await say(1)));
  await until(async () => (await later.kit.messages.getMessages(roomId, 1))[0].content === said.at(-1));
  await open(later, roomId);
  await sees(later, said);
});

it("shows all stored messages while the server fails, even if all are the user's own", async () => {
  const { ben, roomId, say } = await group();
  await open(ben, roomId);
  const said = await say(130);
  await expect.poll(() => texts(ben).at(-1)).toBe(said.at(-1));
  expect(await readAll(ben, "Older")).toEqual(said);
  await ben.close();
  const again = await signIn({ address: ben.address });
  await open(again, roomId);
  server.controls.fail("/messages", 503, "M_UNKNOWN", Infinity);
  for (let n = 0; n < 9; n++) await again.run(() => again.timeline.loadOlder());
  await sees(again, said);
});

it("loads the rest of the history when the user scrolls on after failed requests", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(130);
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await open(phone, roomId);
  await expect.poll(() => texts(phone).at(-1)).toBe(said.at(-1));
  server.controls.fail("/messages", 503, "M_UNKNOWN", Infinity);
  for (let n = 0; n < 4; n++) await phone.run(() => phone.timeline.loadOlder());
  expect(texts(phone).length).toBeLessThan(130);
  server.controls.clearFaults();
  expect(await readAll(phone, "Older")).toEqual(said);
});

it("stores a page of history and its reactions in one step", async () => {
  const { anna, ben, roomId } = await group();
  const liked = await ben.client.sendText(roomId, "liked");
  await ben.client.sendReaction(roomId, liked, "👍");
  await ben.client.sendText(roomId, "later");
  const tablet = await signIn({ address: anna.address, device: "-tablet" });
  vi.spyOn(tablet.kit.eventWriter, "writeReaction").mockResolvedValue(); // as if the page closed before the buffer is written
  await open(tablet, roomId);
  expect(await tablet.kit.messages.getByEventId(liked)).toMatchObject({ reactions: { "👍": { count: 1 } } });
});

it("loads messages again that could not be stored", async () => {
  const { anna, roomId, say } = await group();
  await open(anna, roomId);
  const stored = await say(1);
  await sees(anna, stored);
  const failures = vi.spyOn(console, "error").mockImplementation(() => {});
  const storing = vi.spyOn(anna.kit.db, "changeMessages").mockRejectedValue(new Error("disk error"));
  const unstored = await say(2);
  await until(() => failures.mock.calls.length >= 2);
  storing.mockRestore();
  await sees(anna, [...stored, ...unstored]);
  failures.mockRestore();
});

it("shows a message that was still being decrypted when the room was checked for gaps and the page closed", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(2);
  await open(anna, roomId);
  await sees(anna, said);
  anna.run(() => setActiveRoom(anna.state, null));
  const storing = vi.spyOn(anna.kit.eventWriter, "writeMessageBuffered").mockResolvedValue();
  said.push(...(await say(1)));
  await until(() => storing.mock.calls.length);
  anna.kit.history.compareAgain(roomId);
  server.controls.fail("/messages", 503, "M_UNKNOWN", Infinity);
  await expect(anna.run(() => fetchRecentMessages(anna.state, roomId))).rejects.toThrow();
  storing.mockRestore();
  said.push(...(await say(20)));
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0].content === said.at(-1));
  await anna.close();
  await forgetClient(anna); // the next one holds only the last few messages
  server.controls.clearFaults();
  const later = await signIn({ address: anna.address });
  await open(later, roomId);
  await sees(later, said);
});

it("loads missing messages once when several loads start at the same time", async () => {
  const { ben, roomId, say } = await group();
  const said = await say(160);
  const tablet = await signIn({ address: ben.address, device: "-tablet" });
  await tablet.run(async () => {
    setActiveRoom(tablet.state, roomId);
    await Promise.all([1, 2, 3].map(() => loadRoomMessages(tablet.state, roomId)));
  });
  await expect.poll(() => texts(tablet).at(-1)).toBe(said.at(-1));
  expect((await tablet.kit.messages.getMessages(roomId, 160)).length).toBeLessThan(100);
});

it("sends one request for a short history", async () => {
  const { ben, roomId, say } = await group();
  const said = await say(5);
  const tablet = await signIn({ address: ben.address, device: "-tablet" });
  const asking = vi.spyOn(tablet.state.service, "fetchHistory");
  expect(await tablet.run(() => fetchRecentMessages(tablet.state, roomId))).toBe(true);
  expect((await tablet.kit.messages.getMessages(roomId)).map(({ content }) => content)).toEqual(
    expect.arrayContaining(said),
  );
  expect(asking).toHaveBeenCalledOnce();
});

it("pauses when the server refuses the pagination tokens that it returns", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(3);
  const fetchHistory = anna.client.fetchHistory.bind(anna.client);
  const asking = vi.spyOn(anna.client, "fetchHistory").mockImplementation(async (id, token) => {
    if (token) throw Object.assign(new Error("Unknown token"), { httpStatus: 400 });
    return { ...(await fetchHistory(id)), end: "unknown" };
  });
  void open(anna, roomId);
  await sees(anna, said);
  await sleep(1000);
  expect(asking.mock.calls.length).toBeLessThan(5);
});

it("keeps showing own messages next to a gap that can't be filled yet", async () => {
  const { anna, roomId, say } = await group();
  const before = await say(3);
  await open(anna, roomId);
  await until(() => anna.kit.rooms.getRoom(roomId));
  await anna.kit.rooms.updateRoom(roomId, { isOpen: true }); // the user accepts unencrypted messages
  await write(anna, roomId, "mine");
  await expect.poll(() => anna.shown().at(-1)).toMatchObject({ content: "mine", status: "sent" });

  server.controls.fail("/messages", 503, "M_UNKNOWN", Infinity);
  server.controls.delay("/sync", 1000, 2);
  const burst = await say(70);
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0].content === burst.at(-1));
  const written = write(anna, roomId, "mine, too");
  expect(texts(anna).filter((text) => text.startsWith("mine"))).toEqual(["mine", "mine, too"]);
  await written;
  await until(() => anna.shown().at(-1)?.status === "sent");
  expect(texts(anna).filter((text) => text.startsWith("mine"))).toEqual(["mine", "mine, too"]);

  anna.run(() => setActiveRoom(anna.state, null));
  server.controls.clearFaults();
  await open(anna, roomId);
  await expect.poll(() => texts(anna).at(-1)).toBe("mine, too");
  expect(await readAll(anna, "Older")).toEqual([...before, "mine", ...burst, "mine, too"]);
});

it("scrolls back to the first message, also after a restart", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(380);
  await open(anna, roomId);
  await anna.run(() => anna.timeline.loadOlder());
  await endAll();
  const again = await signIn({ address: anna.address });
  await open(again, roomId);
  await until(() => texts(again).length);
  expect(await readAll(again, "Older")).toEqual(said);
  expect(texts(again)).toEqual(said.slice(0, 299)); // after the line about the group's name
  await readAll(again, "Newer");
  expect(texts(again)).toEqual(said.slice(-300));
});

it("shows missed messages and a removed reaction after the client was replaced", async () => {
  const { anna, ben, roomId, say } = await group();
  const before = await say(5);
  const liked = await ben.client.sendText(roomId, "liked");
  const like = await ben.client.sendReaction(roomId, liked, "👍");
  await open(anna, roomId);
  const likes = () => Object.keys(anna.shown().find(({ id }) => id === liked)?.reactions ?? {});
  await until(() => likes().length);

  anna.client.destroy();
  await ben.client.redactEvent(roomId, like);
  const missed = await say(60);
  await anna.run(() => anna.client.init());
  await sees(anna, [...before, "liked", ...missed]);
  await until(() => !likes().length);
});

it("shows a deletion although the client has lost its stored data", async () => {
  const { anna, ben, roomId, say } = await group();
  await say(1);
  const last = await ben.client.sendText(roomId, "a mistake");
  await open(anna, roomId);
  await sees(anna, ["text 1", "a mistake"]);
  const { address } = anna;
  const clientData = `matrix-js-sdk:v7:${hexEncodeName(address)}`;
  await endAll();
  await Dexie.delete(clientData);
  const benAgain = await signIn({ address: ben.address });
  await benAgain.client.redactEvent(roomId, last);
  const again = await signIn({ address });
  await until(() => again.state.rooms.sortedRooms.value[0].lastMessage?.content === "🚫 Message deleted");
  await open(again, roomId);
  await sees(again, ["text 1", ""]);
});
