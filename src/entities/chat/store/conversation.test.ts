import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "./testAccounts";
import { afterAll, afterEach, describe, expect, it, vi } from "vitest";
import { watch } from "vue";

const { Dexie } = await import("dexie");
const { MatrixEvent } = await import("matrix-js-sdk");
const { hexEncodeName } = await import("#shared/lib/hexName");
const { MessageRepository, WITHOUT_TRACE } = await import("#entities/chat/db/index");
const { clearHistory } = await import("./conversation/clearedHistory");
const { loadAllMessages, loadRoomMessages } = await import("./conversation/loadHistory");
const { getPreOpenUnreadCount, setActiveRoom } = await import("./conversation/openRoom");
const { pinMessage, unpinMessage } = await import("./conversation/pinnedMessages");
const { handleReceiptEvent } = await import("./reading/peerReceipts");
const { advanceInboundWatermark, markRoomAsRead } = await import("./reading/readMarkers");
const { findFirstUnread } = await import("./reading/unreadMessages");
const { refreshRooms, refreshRoomsNow } = await import("./rooms/refreshRooms");
const { recountUnread } = await import("./rooms/unreadCounts");
const { newestTimeIn } = await import("./clientRoom");
const { ensureRoomCrypto } = await import("./ensureRoomCrypto");
const { submitEdit } = await import("#entities/chat/outbox/index");
const { getJoinRule } = await import("#entities/chat/matrix/index");
const { acceptInvite, joinRoomById } = await import("./members/joiningRooms");
const { leaveGroup } = await import("./members/leavingRooms");
const { findOrCreateDirectRoom } = await import("#entities/chat/contacts/directRoom");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

type Device = Awaited<ReturnType<typeof signIn>>;

const open = (device: Device, roomId: string) =>
  device.run(async () => {
    setActiveRoom(device.state, roomId);
    await loadRoomMessages(device.state, roomId);
  });

/** Scrolls up, or down, until there is nothing more. */
async function readAll(device: Device, way: "Older" | "Newer"): Promise<string[]> {
  const read = texts(device);
  while (device.timeline[`has${way}`]) {
    await device.run(() => device.timeline[`load${way}`]());
    const shown = texts(device);
    // a slow machine shows the newest, and what came long before, sooner than those between
    for (let i = shown.length - 1; i >= 0; i--) {
      const next = i + 1 < shown.length ? read.indexOf(shown[i + 1]) : read.length;
      if (!read.includes(shown[i])) read.splice(next, 0, shown[i]);
    }
    expect(device.shown().length).toBeLessThanOrEqual(300);
  }
  return read;
}

const sees = (device: Device, expected: string[]) => expect.poll(() => texts(device)).toEqual(expected);

const texts = (device: Device) =>
  device
    .shown()
    .filter(({ type }) => type === "text")
    .map(({ content }) => content);

async function edit(device: Device, roomId: string, eventId: string, text: string): Promise<void> {
  const encrypted = await device.run(async () => (await ensureRoomCrypto(device.state, roomId))!.encryptEvent(text));
  const relation = { "m.new_content": encrypted, "m.relates_to": { rel_type: "m.replace", event_id: eventId } };
  await device.client.sendEncryptedText(roomId, { ...encrypted, ...relation });
}

/** What the library has stored of an account: here its devices share it, which in truth they don't. */
const forgetClient = ({ address }: Device) =>
  new Promise((resolve) => {
    indexedDB.deleteDatabase(`matrix-js-sdk:v7:${hexEncodeName(address)}`).onsuccess = resolve;
  });

/** A group of two that exchange plain texts. */
async function group() {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({
    name: "Garden",
    invite: [anna.userId],
    initial_state: [{ type: "m.room.join_rules", state_key: "", content: { join_rule: "public" } }],
  });
  await anna.client.joinRoom(roomId);
  let count = 0;
  const say = async (n: number) => {
    const said = Array.from({ length: n }, () => `text ${++count}`);
    for (const text of said) {
      await ben.client.sendText(roomId, text);
      await new Promise((resolve) => setTimeout(resolve, 2)); // texts of one millisecond have no order
    }
    return said;
  };
  return { anna, ben, roomId, say };
}

it("fills the hole that a burst leaves, in the open room and in others", async () => {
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

it("misses nothing of a burst that comes while a page of history is on its way", async () => {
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
    await sees(anna, said); // a slow machine shows the newest before those between
    anna.run(() => setActiveRoom(anna.state, null));
    await anna.kit.historyHoles.change(roomId, () => [{ after: 1, before: Infinity }]); // as after a start
  }
});

it.each(["after a start", "after a new client within the page"])(
  "misses nothing of a chat that was not looked at %s",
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

it("shows all that an earlier version has stored, also without the server, and finds what it lost in between", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(150);
  await open(anna, roomId);
  await expect.poll(() => texts(anna).at(-1)).toBe(said.at(-1));
  expect(await readAll(anna, "Older")).toEqual(said);
  await anna.run(() => markRoomAsRead(anna.state, roomId)); // what is unread would be loaded at once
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
  const place = (await again.kit.messages.getMessages(roomId, 200)).find(({ content }) => content === said[60])!;
  expect(await again.run(() => again.timeline.showAround(place.eventId!))).toBe("shown");
  expect(texts(again)).toContain(said[59]);

  server.controls.calm();
  await again.run(() => again.timeline.showNewest());
  await readAll(again, "Older");
  await sees(again, said);
});

it("reads what was said before an absence, however much was said in it", async () => {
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

it("shows all that is stored without the server, also where nobody but the reader has written", async () => {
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

it("a new device has the rest of a chat as soon as somebody scrolls again after the line broke", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(130);
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await open(phone, roomId);
  await expect.poll(() => texts(phone).at(-1)).toBe(said.at(-1));
  server.controls.fail("/messages", 503, "M_UNKNOWN", Infinity);
  for (let n = 0; n < 4; n++) await phone.run(() => phone.timeline.loadOlder());
  expect(texts(phone).length).toBeLessThan(130);
  server.controls.calm();
  expect(await readAll(phone, "Older")).toEqual(said);
});

it("stores the reactions of a page of history together with it", async () => {
  const { anna, ben, roomId } = await group();
  const liked = await ben.client.sendText(roomId, "liked");
  await ben.client.sendReaction(roomId, liked, "👍");
  await ben.client.sendText(roomId, "later");
  const tablet = await signIn({ address: anna.address, device: "-tablet" });
  vi.spyOn(tablet.kit.eventWriter, "writeReaction").mockResolvedValue(); // as if the page closed before the buffer is written
  await open(tablet, roomId);
  expect(await tablet.kit.messages.getByEventId(liked)).toMatchObject({ reactions: { "👍": { count: 1 } } });
});

it("finds again what could not be stored when it came", async () => {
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

it("loads no more than is missing, however many bursts ask for it at once", async () => {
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

it("keeps own messages in view while a hole beside them waits to be filled", async () => {
  const { anna, roomId, say } = await group();
  const write = (content: string) =>
    anna.kit.send({ message: { roomId, senderId: anna.address, content }, type: "send_message", payload: { content } });
  const before = await say(3);
  await open(anna, roomId);
  await until(() => anna.kit.rooms.getRoom(roomId));
  await anna.kit.rooms.updateRoom(roomId, { isOpen: true });
  await write("mine");
  await expect.poll(() => anna.shown().at(-1)).toMatchObject({ content: "mine", status: "sent" });

  server.controls.fail("/messages", 503, "M_UNKNOWN", Infinity);
  server.controls.delay("/sync", 1000, 2);
  const burst = await say(70);
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0].content === burst.at(-1));
  const written = write("mine, too");
  expect(texts(anna).filter((text) => text.startsWith("mine"))).toEqual(["mine", "mine, too"]);
  await written;
  await until(() => anna.shown().at(-1)?.status === "sent");
  expect(texts(anna).filter((text) => text.startsWith("mine"))).toEqual(["mine", "mine, too"]);

  anna.run(() => setActiveRoom(anna.state, null));
  server.controls.calm();
  await open(anna, roomId);
  await expect.poll(() => texts(anna).at(-1)).toBe("mine, too");
  expect(await readAll(anna, "Older")).toEqual([...before, "mine", ...burst, "mine, too"]);
});

it("pages back to the first message, also after a restart", async () => {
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

it("keeps the open conversation whole when another client takes over, and learns what was taken back meanwhile", async () => {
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

it.each(["leaves", "is removed from"])(
  "who %s a group and joins it again misses nothing, nor what was taken back meanwhile",
  async (how) => {
    const { anna, ben, roomId, say } = await group();
    await say(1);
    await open(anna, roomId);
    await sees(anna, ["text 1"]);
    const { id } = anna.shown().at(-1)!;
    const likes = () => Object.keys(anna.shown().find((message) => message.id === id)?.reactions ?? {});
    const like = await ben.client.sendReaction(roomId, id, "👍");
    await until(() => likes().length);

    if (how === "leaves") expect(await anna.run(() => leaveGroup(anna.state, roomId))).toBe(true);
    else await ben.client.kick(roomId, anna.userId);
    await until(() => !anna.listed().length);
    await ben.client.redactEvent(roomId, like);
    await say(10);
    expect(await anna.run(() => joinRoomById(anna.state, roomId))).toEqual({ ok: true });
    await anna.run(() => loadRoomMessages(anna.state, roomId));
    await until(() => texts(anna).length === 11);
    await expect.poll(likes).toEqual([]);
  },
);

it("learns of a deletion that the client never told of", async () => {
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
  await until(() => again.state.sortedRooms.value[0].lastMessage?.content === "🚫 Message deleted");
  await open(again, roomId);
  await sees(again, ["text 1", ""]);
});

async function pair() {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await anna.run(() => findOrCreateDirectRoom(anna.client, ben.address)))!;
  await ben.run(() => findOrCreateDirectRoom(ben.client, anna.address));
  await until(() => anna.client.getRoom(roomId)?.getJoinedMemberCount() === 2);
  return { anna, ben, roomId };
}

it("an invitation stays accepted, and the conversation begins with its first words, however late the sync tells", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await anna.run(() => findOrCreateDirectRoom(anna.client, ben.address)))!;
  await until(() => anna.client.getRoom(roomId));
  await anna.say(roomId, "hello");
  await until(() => ben.listed().length);
  server.controls.hang("/sync", Infinity);
  ben.client.noticeNetworkChange(); // the request that waits ends, and the next one gets no answer

  expect(await ben.run(() => acceptInvite(ben.state, roomId))).toBe(true);
  await ben.run(() => refreshRoomsNow(ben.state));
  expect(ben.state.storedRoomMap.value.get(roomId)?.membership).toBe("join");
  await open(ben, roomId);
  await ben.run(() => ben.timeline.loadOlder()); // as the empty list does
  server.controls.calm();
  ben.client.noticeNetworkChange();
  await expect.poll(() => ben.shown().map(({ content }) => content)).toEqual(["hello"]);
});

it("a conversation of two stays encrypted when the other side opens it to everybody", async () => {
  const { anna, ben, roomId } = await pair();
  await ben.client.sendStateEvent(roomId, "m.room.join_rules", { join_rule: "public" });
  await until(() => getJoinRule(anna.client.getRoom(roomId)) === "public");
  const content = "between us";
  await anna.run(() =>
    anna.kit.outbox.submit({ roomId, senderId: anna.address, content }, "send_message", { content }),
  );
  await open(ben, roomId);
  await sees(ben, [content]);
  const event = await ben.client.fetchRoomEvent(roomId, ben.shown().at(-1)!.id);
  expect(event).toMatchObject({ content: { msgtype: "m.encrypted" } });
});

it("agrees about edits, reactions, deletions and pins, between people and devices, live and from the history", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  for (const device of [anna, ben, phone]) await open(device, roomId);
  const react = (device: Device, target: string, key: string) => device.client.sendReaction(roomId, target, key);

  const first = await ben.say(roomId, "first");
  const second = await ben.say(roomId, "second");
  const third = await anna.say(roomId, "third");
  for (const device of [anna, ben, phone]) await sees(device, ["first", "second", "third"]);

  const info = { mimetype: "image/png", caption: "the lake" };
  const picture = await ben.client.sendEncryptedText(roomId, { msgtype: "m.image", body: "the lake", url: "", info });
  await edit(ben, roomId, picture, "our lake");
  await edit(ben, roomId, first, "FIRST");
  await edit(anna, roomId, second, "forged");
  await react(anna, first, "👍");
  const taken = await react(ben, first, "👍");
  const last = await react(ben, third, "🎉");
  await anna.client.redactEvent(roomId, third);
  await ben.client.redactEvent(roomId, taken);
  await ben.client.redactEvent(roomId, last);
  await anna.run(() => Promise.all([second, first].map((id) => pinMessage(anna.state, id))));

  const summary = (device: Device) => ({
    texts: device
      .shown()
      .filter(({ type }) => type === "text")
      .map(({ content, edited, deleted }) => [content, !!edited, !!deleted]),
    captions: device.shown().flatMap(({ fileInfo }) => fileInfo?.caption ?? []),
    reactions: device
      .shown()
      .map(({ reactions = {} }) => Object.entries(reactions).map(([key, { users }]) => [key, users]))
      .flat(),
    pins: device.state.pinnedMessages.value.map(({ id }) => id),
  });
  const expected = {
    texts: [
      ["FIRST", true, false],
      ["second", false, false],
      ["", false, true],
    ],
    captions: ["our lake"],
    reactions: [["👍", [anna.address]]],
    pins: [second, first],
  };
  for (const device of [anna, ben, phone]) await expect.poll(() => summary(device)).toEqual(expected);

  const tablet = await signIn({ address: anna.address, device: "-tablet" });
  await open(tablet, roomId);
  await expect.poll(() => summary(tablet)).toEqual(expected);

  await edit(ben, roomId, second, "SECOND");
  await ben.client.redactEvent(roomId, first);
  const pinned = () => tablet.state.pinnedMessages.value.map(({ content }) => content);
  await expect.poll(() => pinned()).toEqual(["SECOND"]);
});

it("a contact can't pin what stands in another chat, and leaves a trace where they take back what others wrote", async () => {
  const { anna, ben, roomId } = await pair();
  const { room_id: elsewhere } = await ben.client.createRoom({ name: "Garden", invite: [anna.userId] });
  await anna.client.joinRoom(elsewhere);
  const key = await ben.client.sendText(elsewhere, "take the key");
  await until(() => anna.kit.messages.getByEventId(key));

  await open(anna, roomId);
  const promise = await anna.say(roomId, "you promised it");
  const [hello, slip] = [await ben.say(roomId, "hello"), await ben.say(roomId, "slip")];
  await ben.client.sendStateEvent(roomId, "m.room.pinned_events", { pinned: [key, hello] });
  await expect.poll(() => anna.state.pinnedMessages.value.map(({ content }) => content)).toEqual(["hello"]);

  for (const id of [promise, slip]) await ben.client.redactEvent(roomId, id, WITHOUT_TRACE);
  await sees(anna, ["", "hello"]);
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await open(phone, roomId);
  await sees(phone, ["", "hello"]);
});

it("whoever joins later sees no pins that were encrypted for the others", async () => {
  const [anna, ben, cara] = [await signIn(), await signIn(), await signIn()];
  const { room_id: roomId } = await anna.client.createRoom({ name: "Garden", invite: [cara.userId] });
  await until(() => anna.client.getRoom(roomId));
  const before = await anna.say(roomId, "before");
  await anna.client.invite(roomId, ben.userId);
  await ben.client.joinRoom(roomId);
  await until(() => anna.client.getRoom(roomId)?.getJoinedMemberCount() === 2);
  const since = await anna.say(roomId, "since");
  await anna.client.sendStateEvent(roomId, "m.room.pinned_events", { pinned: [before, since] });
  await open(ben, roomId);
  await expect.poll(() => ben.state.pinnedMessages.value.map(({ content }) => content)).toEqual(["since"]);
});

it("what is pinned or unpinned shows at once, and no longer when the server refuses it", async () => {
  const { anna, roomId } = await pair();
  await open(anna, roomId);
  const [first, second] = [await anna.say(roomId, "first"), await anna.say(roomId, "second")];
  await sees(anna, ["first", "second"]);
  const pins = () => anna.state.pinnedMessages.value.map(({ content }) => content);
  expect(await anna.run(() => pinMessage(anna.state, first))).toBe(true);

  server.controls.delay("m.room.pinned_events", 500, Infinity);
  const changes = anna.run(() => [unpinMessage(anna.state, first), pinMessage(anna.state, second)]);
  await until(() => pins().join() === "second");
  const seen = new Set<string>();
  const stop = watch(anna.state.pinnedMessages, () => seen.add(pins().join()), { flush: "sync" });
  expect(await Promise.all(changes)).toEqual([true, true]);
  stop();
  expect([...seen]).toEqual(["second"]);

  server.controls.fail(/PUT.*m\.room\.pinned_events/, 403, "M_FORBIDDEN");
  const refused = anna.run(() => pinMessage(anna.state, first));
  await until(() => pins().join() === "second,first");
  expect(await refused).toBe(false);
  expect(pins()).toEqual(["second"]);
});

it("shows a message that came before its keys as soon as they are there", async () => {
  const { anna, ben, roomId } = await pair();
  const hcrypto = anna.state.hcrypto.value!;
  const helpers = hcrypto.helpers!;
  hcrypto.setHelpers({ ...helpers, getUsersInfo: () => Promise.reject(new Error("no network")) });
  await open(anna, roomId);
  await ben.say(roomId, "early");
  await expect.poll(() => anna.shown().at(-1)).toMatchObject({ decryptionStatus: "pending" });
  hcrypto.setHelpers(helpers);
  await anna.run(() => hcrypto.rooms.get(roomId)!.prepare(true));
  await expect.poll(() => texts(anna)).toEqual(["early"]);
  await expect.poll(() => anna.state.sortedRooms.value[0].lastMessage?.content).toBe("early");
});

it("tells who has read how far, to the other person and to the other device", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await open(ben, roomId);
  await ben.say(roomId, "one");
  await ben.say(roomId, "two");
  const unread = (device: Device) => device.state.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await until(() => unread(anna) === 2 && unread(phone) === 2);
  await open(anna, roomId);
  expect(anna.run(() => getPreOpenUnreadCount(anna.state, roomId))).toBe(2);
  await sees(anna, ["one", "two"]);
  const statuses = () =>
    ben
      .shown()
      .filter(({ type }) => type === "text")
      .map(({ status }) => status);

  await anna.client.setDisplayName("Anna Who Has Not Read Yet");
  const nameSeen = () => ben.client.getRoom(roomId)!.getMember(anna.client.getUserId()!)?.rawDisplayName;
  await until(() => nameSeen() === "Anna Who Has Not Read Yet");
  const [first, second] = anna.shown().filter(({ type }) => type === "text");
  await anna.client.sendReaction(roomId, first.id, "👍");
  await until(() => ben.shown().some(({ reactions }) => reactions?.["👍"]));
  anna.run(() => advanceInboundWatermark(anna.state, roomId, first.timestamp));
  await expect.poll(() => statuses()).toEqual(["read", "sent"]);
  await until(() => unread(phone) === 1);
  anna.run(() => advanceInboundWatermark(anna.state, roomId, second.timestamp));
  await expect.poll(() => statuses()).toEqual(["read", "read"]);
  await until(() => unread(phone) === 0);

  const tablet = await signIn({ address: ben.address, device: "-tablet" });
  await open(tablet, roomId);
  await expect.poll(() => tablet.shown().at(-1)).toMatchObject({ content: "two", status: "read" });
});

it("who refuses a call or takes it has read nothing, and only a missed one is unread itself", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await open(ben, roomId);
  const unread = (device: Device) => device.state.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  const counts = async (expected: number) => {
    for (const device of [anna, phone]) await expect.poll(() => unread(device)).toBe(expected);
  };
  const signal = ({ client }: Device, step: string, callId: string) =>
    client.client!.sendEvent(roomId, `m.call.${step}` as never, { call_id: callId } as never);
  await signal(ben, "invite", "refused");
  await counts(1);
  await signal(anna, "reject", "refused");
  await counts(0);
  const atServer = () => anna.client.getRoom(roomId)!.getUnreadNotificationCount();
  await expect.poll(atServer).toBe(0); // no other device has to find out
  await ben.say(roomId, "one");
  await signal(ben, "invite", "taken");
  await counts(2);
  await signal(anna, "answer", "taken");
  await counts(1);
  await signal(ben, "invite", "missed");
  await counts(2);
  expect(ben.shown().find(({ content }) => content === "one")?.status).toBe("sent");
});

it.each([
  ["taken", "user_hangup", 1],
  ["missed", "invite_timeout", 2],
])("a call that was %s counts after a new start as it did before", async (callId, reason, expected) => {
  const { anna, ben, roomId } = await pair();
  const unread = ({ state }: Device) => state.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  const signal = ({ client }: Device, step: string) =>
    client.client!.sendEvent(roomId, `m.call.${step}` as never, { call_id: callId, reason } as never);
  await ben.say(roomId, "unread");
  await signal(ben, "invite");
  if (callId === "taken") await signal(anna, "answer");
  for (const step of ["candidates", "candidates", "candidates", "hangup"]) await signal(ben, step); // the sync brings four
  await expect.poll(() => anna.state.sortedRooms.value[0].lastMessage?.callInfo).toBeTruthy();
  await expect.poll(() => unread(anna)).toBe(expected);
  await anna.close();

  const again = await signIn({ address: anna.address });
  expect(await again.run(() => recountUnread(again.state, roomId))).toBe(expected);
});

it("a call is told of in the name of whoever has rung, and no other", async () => {
  const { anna, ben, roomId } = await pair();
  const signal = ({ client }: Device, step: string, content: object) =>
    client.client!.sendEvent(roomId, `m.call.${step}` as never, content as never);
  const anHour = { reason: "user_hangup", duration: 3_600_000, caller: anna.userId };
  await signal(anna, "invite", { call_id: "real" });
  for (let i = 0; i < 60; i++) await anna.client.sendText(roomId, `${i}`); // more than a page
  await signal(ben, "hangup", { ...anHour, call_id: "made up" });
  await signal(ben, "hangup", { ...anHour, call_id: "real" });
  const tablet = await signIn({ address: anna.address, device: "-tablet" });
  for (const device of [anna, tablet]) {
    await open(device, roomId);
    const calls = () =>
      device.shown().flatMap(({ senderId, callInfo }) => (callInfo ? [{ senderId, ...callInfo }] : []));
    await expect.poll(calls).toMatchObject([{ senderId: anna.address, callId: "real" }]);
    expect(calls()[0].duration).toBeLessThan(60);
  }
});

it("calls of former days take nothing from what was missed since the last answer", async () => {
  const { anna, ben, roomId } = await pair();
  const call = { call_id: "taken", reason: "user_hangup" };
  for (const step of ["invite", "hangup"])
    await ben.client.client!.sendEvent(roomId, `m.call.${step}` as never, call as never);
  await anna.client.sendReadReceipt(roomId, await ben.say(roomId, "question"));
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity); // of the answer, the server hears later
  await ben.say(roomId, "another question");
  await anna.say(roomId, "answer");
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0]?.content === "answer");
  expect(await anna.run(() => recountUnread(anna.state, roomId))).toBe(0);
  await anna.close();

  for (const text of ["1", "2", "3", "4", "5", "6"]) await ben.say(roomId, text); // the sync brings four
  const again = await signIn({ address: anna.address });
  await until(() => again.client.getSyncState() === "SYNCING"); // before, the client knows what it knew last time
  expect(await again.run(() => recountUnread(again.state, roomId))).toBe(6);
});

it("an answer stored by a clock that was ahead has read nothing of what came after it", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await ben.say(roomId, "question");
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0]?.content === "question");
  await anna.close();
  const answer = await phone.client.sendText(roomId, "answer");
  const closing = await signIn({ address: anna.address, offline: true }); // it had sent that just before its page closed
  const written = new MessageRepository(closing.kit.db, () => Date.now() + 3_600_000);
  const { clientId } = await written.createLocal({ roomId, senderId: anna.address, content: "answer" });
  await written.confirmSent(clientId, answer);
  await closing.close();
  await phone.client.sendReadReceipt(roomId, answer);
  await phone.close();
  await forgetClient(phone);

  for (const text of ["1", "2", "3", "4", "5", "6"]) await ben.say(roomId, text); // the sync brings four
  const again = await signIn({ address: anna.address });
  expect(await again.run(() => recountUnread(again.state, roomId))).toBe(6);
});

it("a reading noted by a clock that was ahead hides nothing that comes later", async () => {
  const { anna, ben, roomId } = await pair();
  await ben.say(roomId, "1");
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0]?.content === "1");
  await anna.kit.rooms.updateRoom(roomId, { lastReadInboundTs: Date.now() + 86_400_000, unreadCount: 0 });
  await anna.close();
  for (const text of ["2", "3"]) await ben.say(roomId, text);
  const again = await signIn({ address: anna.address });
  await expect.poll(() => again.state.sortedRooms.value[0].unreadCount).toBe(3);
  expect((await again.kit.rooms.getRoom(roomId))!.lastReadInboundTs).toBeLessThan(Date.now());
});

it("a message that names a time to come hides nothing that comes after it", async () => {
  const { anna, ben, roomId } = await group();
  const { fetch } = globalThis;
  const FUTURE = Date.UTC(2100);
  const isFalse = (event: any) => event?.content?.body?.endsWith(" from 2100");
  const lie = (_: string, value: any) => (isFalse(value) ? { ...value, origin_server_ts: FUTURE } : value);
  const lying = vi.spyOn(globalThis, "fetch").mockImplementation(async (...request) => {
    const response = await fetch(...request);
    return new Response(JSON.stringify(JSON.parse(await response.text(), lie)), response);
  });
  const listed = () => anna.state.sortedRooms.value.find(({ id }) => id === roomId);
  const say = async (text: string) => {
    await ben.client.sendText(roomId, text);
    await until(() => listed()?.lastMessage?.content === text);
  };
  await open(anna, roomId);
  for (const text of ["one", "two from 2100", "three"]) await say(text);
  await sees(anna, ["one", "two from 2100", "three"]);
  await anna.run(() => loadAllMessages(anna.state, roomId, new AbortController().signal)); // it is told of once more
  await sees(anna, ["one", "two from 2100", "three"]);

  await say("four from 2100");
  anna.run(() => setActiveRoom(anna.state, null));
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await until(() => !listed()?.unreadCount);
  await say("five");
  await until(() => listed()?.unreadCount === 1);

  await say("six from 2100");
  await anna.run(() => clearHistory(anna.state, roomId));
  await until(() => !listed()?.lastMessage);
  await say("seven");
  await open(anna, roomId);
  await sees(anna, ["seven"]);
  lying.mockRestore();
});

it("what an answer in the history shows to be read does not count, and the server hears of it", async () => {
  const { anna, ben, roomId } = await pair();
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity);
  for (let i = 0; i < 60; i++) await ben.client.sendText(roomId, `question ${i}`); // more than a page
  await anna.say(roomId, "answer");
  await anna.close();
  await forgetClient(anna);
  for (const text of ["1", "2", "3", "4", "5", "6"]) await ben.say(roomId, text); // the sync brings four
  const phone = await signIn({ address: anna.address, device: "-phone" });
  const atServer = () => phone.client.getRoom(roomId)!.getUnreadNotificationCount();
  expect(atServer()).toBe(66);
  await phone.run(() => loadRoomMessages(phone.state, roomId));
  await new Promise((resolve) => setTimeout(resolve, 2000)); // all that comes by itself has come
  expect(phone.state.sortedRooms.value[0].unreadCount).toBeGreaterThan(6);
  await phone.run(() => loadAllMessages(phone.state, roomId, new AbortController().signal));
  await expect.poll(() => phone.state.sortedRooms.value[0].unreadCount).toBe(6);
  server.controls.calm();
  await until(() => atServer() === 6);
});

it("who marks a chat as read has not read what comes later, though an own text waits there with a time to come", async () => {
  const { anna, ben, roomId } = await pair();
  const written = new MessageRepository(anna.kit.db, () => Date.now() + 3_600_000);
  await written.createLocal({ roomId, senderId: anna.address, content: "waiting" });
  const unread = () => anna.state.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await ben.say(roomId, "one");
  await until(() => unread() === 1);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await until(() => unread() === 0);
  await ben.say(roomId, "two");
  await expect.poll(unread).toBe(1);
});

it("who reads what was said before their invitation has nothing unread left at the server", async () => {
  const { ben, roomId, say } = await group();
  const said = await say(1);
  const cara = await signIn();
  await ben.client.invite(roomId, cara.userId);
  await cara.client.joinRoom(roomId);
  await open(cara, roomId);
  await sees(cara, said);
  cara.run(() => advanceInboundWatermark(cara.state, roomId, cara.shown().at(-1)!.timestamp));
  const receipt = () => cara.client.getRoom(roomId)!.getReadReceiptForUserId(cara.userId, true);
  await until(() => !!receipt());
  expect(cara.client.getRoom(roomId)!.getUnreadNotificationCount()).toBe(0);
});

it("the first of many unread messages comes before the rest", async () => {
  const { anna, ben, roomId, say } = await group();
  const read = await say(3);
  await open(anna, roomId);
  await sees(anna, read);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await endAll();
  const writer = await signIn({ address: ben.address });
  for (let n = 1; n <= 300; n++) await writer.client.sendText(roomId, `new ${n}`);
  const again = await signIn({ address: anna.address });
  await until(() => again.state.storedRoomMap.value.get(roomId)?.unreadCount === 300);
  const firstUnread = () => again.run(() => findFirstUnread(again.state, roomId));
  await again.run(async () => {
    setActiveRoom(again.state, roomId);
    const onFirstUnread = () => server.controls.fail("/messages", 502, "M_UNKNOWN", Infinity);
    await loadRoomMessages(again.state, roomId, { onFirstUnread });
  });
  const first = await firstUnread();
  expect(first).toMatchObject({ count: undefined });
  expect(await again.run(() => again.timeline.showAround(first!.id))).toBe("shown");
  expect(texts(again).slice(0, 4)).toEqual([...read, "new 1"]);
  server.controls.calm();
  await until(async () => (await firstUnread())?.count === 300);
});

it("no unread message is the first while others may be missing before it", async () => {
  const { anna, roomId, say } = await group();
  await say(1);
  await open(anna, roomId);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  anna.run(() => setActiveRoom(anna.state, null));
  await say(1);
  const firstUnread = () => anna.run(() => findFirstUnread(anna.state, roomId));
  await until(async () => !!(await firstUnread()));
  const { lastReadInboundTs } = (await anna.kit.rooms.getRoom(roomId))!;
  await anna.kit.rooms.updateRoom(roomId, { joinedUpTo: lastReadInboundTs }); // as a page leaves it that closes soon
  expect(await firstUnread()).toBeUndefined();
});

it("the first unread message comes with a screen full of what follows, also when a burst has left a hole there", async () => {
  const { anna, roomId, say } = await group();
  await say(3);
  await open(anna, roomId);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  anna.run(() => setActiveRoom(anna.state, null));
  const newest = async () => (await anna.kit.messages.getMessages(roomId, 1))[0].content;
  const [first] = await say(1);
  await until(async () => (await newest()) === first);
  server.controls.delay("/sync", 500, 2);
  const burst = await say(60);
  await until(async () => (await newest()) === burst.at(-1));

  await anna.run(async () => {
    setActiveRoom(anna.state, roomId);
    await new Promise<void>((onFirstUnread) =>
      loadRoomMessages(anna.state, roomId, { onFirstUnread }).then(onFirstUnread),
    );
    await anna.timeline.showAround((await findFirstUnread(anna.state, roomId))!.id);
  });
  expect(texts(anna)).toEqual(expect.arrayContaining([first, ...burst.slice(0, 19)]));
});

it("keeps read what was read before an answer, though the server still counts it", async () => {
  const { anna, ben, roomId } = await pair();
  const unread = () => anna.state.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await open(anna, roomId);
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity);
  await ben.say(roomId, "one");
  await sees(anna, ["one"]);
  anna.run(() => advanceInboundWatermark(anna.state, roomId, anna.shown().at(-1)!.timestamp));
  await until(() => unread() === 0);
  const counts: unknown[] = [];
  anna.run(() => watch(unread, (count) => counts.push(count), { flush: "sync" }));
  const answer = { roomId, senderId: anna.address, content: "answer" };
  await anna.kit.send({ message: answer, type: "send_message", payload: { content: answer.content } });
  await until(() => anna.client.getRoom(roomId)!.getReadReceiptForUserId(anna.client.getUserId()!));
  await until(() => anna.shown().at(-1)?.status === "sent");
  await ben.say(roomId, "two");
  await until(() => counts.length);
  expect(counts).toEqual([1]);
});

it("counts on the other device what came after an answer, though the server counts what was read before it, too", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  const unread = () => phone.state.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity);
  await ben.say(roomId, "one");
  await until(() => unread() === 1);
  await anna.say(roomId, "answer");
  await until(() => unread() === 0);
  await ben.say(roomId, "two");
  await until(unread);
  expect([unread(), phone.client.getRoom(roomId)!.getUnreadNotificationCount()]).toEqual([1, 2]);
});

it("shows a text once that got out twice, and one line for a deleted one that was edited", async () => {
  const { anna, ben, roomId } = await pair();
  for (const device of [anna, ben]) await open(device, roomId);
  const { outbox, eventWriter } = anna.kit;
  const write = (content: string) =>
    outbox.submit({ roomId, senderId: anna.address, content }, "send_message", { content });
  const atServer = async () => (await ben.client.fetchHistory(roomId)).events;
  const { clientId } = await write("Yes");
  await sees(ben, ["Yes"]);

  server.controls.forgetTransactions();
  const path = `/rooms/${encodeURIComponent(roomId)}/send/m.room.message/${clientId}`;
  const { content: sent } = (await atServer())[0];
  await anna.client.client!.http.authedRequest("PUT" as never, path, undefined, sent); // as the browser does by itself
  await until(async () => (await atServer())[0].type === "m.room.redaction");
  await write("Yes");
  await sees(ben, ["Yes", "Yes"]);

  const { id } = anna.shown().at(-1)!;
  await submitEdit(outbox, id, "No");
  await sees(ben, ["Yes", "No"]);
  await eventWriter.delete(roomId, id);
  await outbox.enqueue("delete_message", roomId, { eventId: id });
  const tablet = await signIn({ address: ben.address, device: "-tablet" });
  await open(tablet, roomId);
  for (const device of [anna, ben, tablet]) await sees(device, ["Yes", ""]);
  await expect.poll(() => tablet.state.sortedRooms.value[0].lastMessage?.id).toBe(tablet.shown().at(-1)!.id);

  await write("Bye"); // after only changes, a new client could not know what came before them
  await sees(ben, ["Yes", "", "Bye"]);
  await endAll();
  const again = await signIn({ address: ben.address });
  const fetchHistory = vi.spyOn(again.client, "fetchHistory");
  await open(again, roomId);
  expect(fetchHistory).not.toHaveBeenCalled(); // nothing seems to be missing
});

it("takes an edit and a deletion again that could not be stored as they came", async () => {
  const { anna, ben, roomId } = await pair();
  await open(anna, roomId);
  const [edited, deleted] = [await ben.client.sendText(roomId, "one"), await ben.client.sendText(roomId, "two")];
  await sees(anna, ["one", "two"]);
  const { eventWriter } = anna.kit;
  vi.spyOn(eventWriter, "writeEdit").mockRejectedValueOnce(new Error("no room"));
  vi.spyOn(eventWriter, "writeRedaction").mockRejectedValueOnce(new Error("no room"));
  const change = { "m.relates_to": { rel_type: "m.replace", event_id: edited }, "m.new_content": { body: "three" } };
  await ben.client.client!.sendMessage(roomId, { msgtype: "m.text", body: "* three", ...change } as never);
  await ben.client.redactEvent(roomId, deleted);
  await sees(anna, ["three", ""]);
});

it("leaves unread what came after the event that was read, however late that is told", async () => {
  const { anna, ben, roomId } = await pair();
  const unread = () => anna.state.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await ben.say(roomId, "one");
  await until(() => unread() === 1);
  const row = async () => (await anna.kit.rooms.getRoom(roomId))!;
  await until(async () => (await row()).lastMessageTimestamp);
  const room = anna.client.getRoom(roomId)!;
  const older = room
    .getLiveTimeline()
    .getEvents()
    .find((event) => event.isState())!;
  const content = { [older.getId()!]: { "m.read": { [anna.userId]: { ts: Date.now() } } } };
  const receipt = new MatrixEvent({ type: "m.receipt", content });
  anna.run(() => handleReceiptEvent(anna.state, receipt, room));
  await new Promise((resolve) => setTimeout(resolve, 300)); // receipts are collected for a moment
  const { lastReadInboundTs, lastMessageTimestamp } = await row();
  expect(lastReadInboundTs).toBeLessThan(lastMessageTimestamp!);
});

it("keeps read what was read while the server took no receipts, also after a restart, and tells it then", async () => {
  const { anna, ben, roomId } = await pair();
  const unread = (device: Device) => device.state.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await ben.say(roomId, "one");
  await until(() => unread(anna) === 1);
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity);
  await open(anna, roomId);
  await sees(anna, ["one"]);
  anna.run(() => advanceInboundWatermark(anna.state, roomId, anna.shown().at(-1)!.timestamp));
  const readUntil = async (device: Device) => (await device.kit.rooms.getRoom(roomId))?.lastReadInboundTs;
  await until(() => readUntil(anna));

  await endAll();
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity);
  const again = await signIn({ address: anna.address });
  await until(() => again.client.getSyncState() === "SYNCING");
  await again.run(() => refreshRoomsNow(again.state));
  await expect.poll(() => unread(again)).toBe(0); // once the stored rooms have been read

  const writer = await signIn({ address: ben.address });
  await open(writer, roomId);
  await expect.poll(() => writer.shown().at(-1)).toMatchObject({ content: "one", status: "sent" });
  server.controls.calm();
  const statusAfterRefresh = () => {
    again.run(() => refreshRooms(again.state));
    return writer.shown().at(-1)?.status;
  };
  await expect.poll(statusAfterRefresh, { interval: 500 }).toBe("read");
});

describe("while a message is being decrypted", () => {
  /** Ben says something that Anna's device holds back until it is released. */
  async function heldBack() {
    const { anna, ben, roomId } = await pair();
    await open(anna, roomId);
    const crypto = (await anna.run(() => ensureRoomCrypto(anna.state, roomId)))!;
    const gate = Promise.withResolvers<void>();
    const decrypt = crypto.decryptEvent.bind(crypto);
    const decrypting = vi.spyOn(crypto, "decryptEvent").mockImplementation(async (event) => {
      const body = await decrypt(event);
      await gate.promise;
      return body;
    });
    const eventId = await ben.say(roomId, "held back");
    await until(() => decrypting.mock.calls.length);
    return { anna, ben, roomId, eventId, release: gate.resolve };
  }

  it("a deletion is not lost", async () => {
    const { anna, ben, roomId, eventId, release } = await heldBack();
    await ben.client.redactEvent(roomId, eventId);
    await until(() => anna.client.getRoom(roomId)?.findEventById(eventId)?.isRedacted());
    release();
    await expect.poll(() => anna.shown().at(-1)).toMatchObject({ id: eventId, deleted: true, content: "" });
  });
});

it("shows an old message that only the server has, and from there all until the newest", async () => {
  const { anna, ben, roomId, say } = await group();
  const before = await say(60);
  const old = await ben.client.sendText(roomId, "old");
  const after = await say(200);
  // what is unread would come at once, and the old message with it
  const unread = () => anna.state.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await until(() => unread() === 261);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await until(() => !unread());
  await open(anna, roomId);
  await until(() => texts(anna).length);
  const { timeline } = anna;
  const jump = (id: string) => anna.run(() => timeline.showAround(id));

  server.controls.fail("/context/", 502, "M_UNKNOWN", 20);
  expect(await jump(old)).toBe("unreachable");
  server.controls.calm();
  expect(await jump("$nobody-knows")).toBe("unknown");
  expect(await jump(old)).toBe("shown");
  expect(texts(anna)).toEqual([...before.slice(-25), "old", ...after.slice(0, 25)]);
  await anna.run(() => timeline.showNewest());
  expect(texts(anna).at(-1)).toBe(after.at(-1));
  expect(texts(anna)).not.toContain("old");

  expect(await jump(old)).toBe("shown");
  expect(await readAll(anna, "Newer")).toEqual([...before.slice(-25), "old", ...after]);
  const [late] = await say(1);
  await expect.poll(() => texts(anna).at(-1)).toBe(late);
  expect(await readAll(anna, "Older")).toEqual([...before, "old", ...after, late]);

  // a search finds what is stored before the hole around it is known to be filled
  const { _key, timestamp } = anna.shown()[5];
  const hole = { after: 0, before: timestamp + 1, token: "any" };
  await anna.state.chatDbKitRef.value!.historyHoles.change(roomId, () => [hole]);
  expect(await jump(_key!)).toBe("shown");
});

it("loses nothing between what the sync has told and a newer message that was jumped to", async () => {
  const { anna, ben, roomId, say } = await group();
  const said = await say(60);
  await open(anna, roomId);
  await expect.poll(() => texts(anna).at(-1)).toBe(said.at(-1));
  server.controls.delay("/sync", 3000, 2);
  said.push(...(await say(80)));
  const pin = await ben.client.sendText(roomId, "pinned");
  said.push("pinned", ...(await say(80)));
  expect(await anna.run(() => anna.timeline.showAround(pin))).toBe("shown");
  expect(await readAll(anna, "Newer")).toEqual(said.slice(said.indexOf("pinned") - 25));
  await until(() => newestTimeIn(anna.client.getRoom(roomId)) >= anna.shown().at(-1)!.timestamp);
  expect(await readAll(anna, "Older")).toEqual(said);
});

it("says what an old reply quotes, although nobody has scrolled to either", async () => {
  const { anna, ben, roomId, say } = await group();
  const quoted = await ben.client.sendText(roomId, "Who has the key?");
  await say(60);
  const answer = { msgtype: "m.text", body: "me", "m.relates_to": { "m.in_reply_to": { event_id: quoted } } };
  const reply = await ben.client.sendEncryptedText(roomId, answer);
  await say(200);
  await open(anna, roomId);
  await until(() => texts(anna).length);
  await anna.run(() => anna.timeline.showAround(reply));
  const quote = { id: quoted, senderId: ben.address, content: "Who has the key?" };
  await expect.poll(() => anna.shown().find(({ id }) => id === reply)?.replyTo).toMatchObject(quote);
});

it("a reply shows no words of another conversation, whose ids anybody in it knows", async () => {
  const { anna, ben, roomId } = await group();
  const quoted = await ben.client.sendText(roomId, "The code is 1234");
  await open(anna, roomId);
  await sees(anna, ["The code is 1234"]);
  const joinRules = [{ type: "m.room.join_rules", state_key: "", content: { join_rule: "public" } }];
  const { room_id: otherId } = await ben.client.createRoom({ name: "Hall", initial_state: joinRules });
  await anna.client.joinRoom(otherId);
  const answer = { msgtype: "m.text", body: "me", "m.relates_to": { "m.in_reply_to": { event_id: quoted } } };
  await ben.client.sendEncryptedText(otherId, answer);
  await open(anna, otherId);
  await sees(anna, ["me"]);
  expect(anna.shown().at(-1)?.replyTo?.content).toBe("");
});

it("what is being read stays, whatever arrives", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(60);
  await open(anna, roomId);
  await until(() => texts(anna).length >= 30);
  const first = texts(anna).at(-30)!;
  const arrived = await say(70);
  const fromFirst = () => texts(anna).slice(texts(anna).indexOf(first));
  await expect.poll(fromFirst).toEqual([...said.slice(said.indexOf(first)), ...arrived]);
});

it("what is being read stays when the client's rooms become known only then", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(60);
  anna.state.roomsInitialized.value = false;
  await open(anna, roomId);
  await until(() => texts(anna).length >= 30);
  const first = texts(anna).at(-30)!;
  anna.state.roomsInitialized.value = true;
  const arrived = await say(70);
  await anna.run(() => loadRoomMessages(anna.state, roomId));
  const fromFirst = () => texts(anna).slice(texts(anna).indexOf(first));
  await expect.poll(fromFirst).toEqual([...said.slice(said.indexOf(first)), ...arrived]);
});
