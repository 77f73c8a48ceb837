import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { forgetClient, pair, type Device } from "../testConversations";
import { hexEncodeName } from "#entities/platform/hexName";
import { sleep } from "#shared/lib/async/timeout";
import { afterAll, afterEach, describe, expect, it, vi } from "vitest";

const { pollContent } = await import("#entities/chat/outbox/eventContent");
const { DecryptionWorker } = await import("#entities/chat/db/decryptionWorker");
const { EventWriter } = await import("#entities/chat/db/eventWriter");
const { formatPreview } = await import("./roomPreview");
const { findOrCreateDirectRoom } = await import("#entities/chat/contacts/directRoom");
const { declineInvite, deleteChat, leaveGroup } = await import("../members/leavingRooms");
const { runStaleRoomCleanup } = await import("./staleRooms");
const { roomOf, shownRoom } = await import("./roomMirror");
const { loadRoomMessages } = await import("../conversation/loadHistory");
const { useToast } = await import("#shared/lib/page/toast");
const { ensureRoomsLoaded } = await import("./roomPrefetch");
const { togglePinRoom } = await import("./pinnedAndMutedRooms");
const { refreshRoomsNow } = await import("./refreshRooms");
const { addRoom } = await import("./writeRooms");
const { acceptInvite, joinRoomById } = await import("../members/joiningRooms");
const { markRoomAsRead } = await import("../reading/moveReadMarker");
const { addPushedEvent, recountUnread } = await import("../reading/recountUnread");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

/** Ben has created a group, and Anna has accepted his invitation. */
async function newGroup() {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({ name: "Garden", invite: [anna.userId] });
  await until(() => anna.membershipOf(roomId) === "invite");
  await anna.run(() => acceptInvite(anna.state, roomId));
  return { anna, ben, roomId };
}

/** The text of the last message in the chat list. */
const lastTextIn = ({ state }: Device, roomId: string) => shownRoom(state, roomId)?.lastMessage?.content;
const storedRoom = ({ state }: Device, roomId: string) => state.rooms.storedRoomMap.value.get(roomId);

it("lists rooms by activity, pinned ones first, and the same after a start without network", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  anna.names.set(ben.address, "Ben");
  const group = (name: string) => ben.client.createRoom({ name, invite: [anna.userId] });
  const { room_id: garden } = await group("Garden");
  const { room_id: kitchen } = await group("Kitchen");
  const direct = (await anna.run(() => findOrCreateDirectRoom(anna.client, ben.address)))!;
  for (const roomId of [garden, kitchen]) {
    await until(() => anna.membershipOf(roomId) === "invite");
    expect(await anna.run(() => acceptInvite(anna.state, roomId))).toBe(true);
  }
  await ben.client.joinRoom(direct);
  await ben.client.sendText(direct, "hello");
  await ben.client.sendText(kitchen, "soup");
  await ben.client.sendText(garden, "tomatoes");
  await until(() => anna.listed().join() === "Garden,Kitchen,Ben");
  await until(() => anna.state.rooms.sortedRooms.value.every(({ unreadCount }) => unreadCount === 1));

  anna.run(() => togglePinRoom(anna.state, direct));
  await until(() => anna.listed().join() === "Ben,Garden,Kitchen");
  const storedPreviews = async () => (await anna.kit.rooms.getAllRooms()).map((room) => room.lastMessagePreview);
  await until(async () => (await storedPreviews()).sort().join() === "hello,soup,tomatoes"); // may lag behind the view
  await endAll();
  const offline = await signIn({ address: anna.address, offline: true });
  await until(() => offline.listed().join() === "Ben,Garden,Kitchen");
  expect(shownRoom(offline.state, garden)?.name).toBe("Garden");
  expect(offline.state.rooms.sortedRooms.value.map(({ lastMessage }) => lastMessage?.content)).toContain("soup");
});

it("previews system messages and polls", async () => {
  const ben = await signIn();
  const { room_id: roomId } = await ben.client.createRoom({ name: "Garden" });
  const preview = () => {
    const room = ben.state.rooms.sortedRooms.value.find(({ id }) => id === roomId);
    return room && formatPreview(ben.state, room.lastMessage, room, (key) => key);
  };
  await expect.poll(preview).toMatch(/^system\./);
  await ben.client.sendPollStart(roomId, pollContent("Beans or peas?", []));
  await expect.poll(preview).toBe("contactList.you: 📊 Beans or peas?");
});

it("a room with the name of a conversation of two is a group if a third person has been in it", async () => {
  const [anna, ben, mara] = [await signIn(), await signIn(), await signIn()];
  const name = `#${"ab".repeat(28)}`; // like the hash that names a conversation of two
  const { room_id: roomId } = await mara.client.createRoom({ name, invite: [anna.userId, ben.userId] });
  await until(() => anna.membershipOf(roomId) === "invite");
  await anna.run(() => acceptInvite(anna.state, roomId));
  await mara.client.sendText(roomId, "It's me, Ben");
  await mara.client.leaveRoom(roomId);
  await until(() => anna.client.getRoom(roomId)?.getMember(mara.userId)?.membership === "leave");
  await until(() => shownRoom(anna.state, roomId)?.lastMessage?.systemMeta?.template === "system.left");
  await until(() => shownRoom(anna.state, roomId)?.isGroup);
});

it("a new conversation of two isn't shown as a group while the client lacks one of its members", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: id } = await anna.client.createRoom({});
  await until(() => shownRoom(anna.state, id));
  await ben.client.setDisplayName("Anna's sister");
  const members = [anna, ben].map(({ address }) => hexEncodeName(address));
  await anna.run(() => addRoom(anna.state, { id, name: "Ben", isGroup: false, members }));
  await anna.client.sendText(id, "Hello");
  await anna.run(() => refreshRoomsNow(anna.state));
  expect(shownRoom(anna.state, id)).toMatchObject({ name: "Ben", isGroup: false, members });
  await anna.client.invite(id, ben.userId);
  await until(() => shownRoom(anna.state, id)?.isGroup); // its name is not that of a conversation of two
  expect(shownRoom(anna.state, id)?.name).toBe(""); // nor the name of a member
});

it("keeps the time of the invitation to a group, also after the user's display name has changed", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({ name: "Garden", invite: [anna.userId] });
  const ownMembership = () => anna.client.getRoom(roomId)?.currentState.getStateEvents("m.room.member", anna.userId);
  await until(() => storedRoom(anna, roomId)?.joinedAt);
  const invitedAt = ownMembership()!.getTs();
  await anna.run(() => acceptInvite(anna.state, roomId));
  await until(() => ownMembership()!.getTs() > invitedAt);
  const otherDevice = await signIn({ address: anna.address, device: "other" });
  await anna.client.setDisplayName("Anna");
  await until(() => ownMembership()!.getContent().displayname === "Anna");
  for (const device of [anna, otherDevice]) {
    await device.run(() => refreshRoomsNow(device.state));
    expect(storedRoom(device, roomId)?.joinedAt).toBe(invitedAt);
  }
});

it("shows the same room list in a second tab of the account", async () => {
  const { anna, ben, roomId } = await newGroup();
  const tabs = [anna, await signIn({ address: anna.address })];
  for (const text of ["tomatoes", "beans"]) {
    await ben.client.sendText(roomId, text);
    await until(() => tabs.every(({ state }) => state.rooms.sortedRooms.value[0]?.lastMessage?.content === text));
  }
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await until(() => tabs.every(({ state }) => !state.rooms.sortedRooms.value[0]?.unreadCount));
});

it.each(["an absence", "a burst"])(
  "shows the last message after %s, although many reactions are newer",
  async (what) => {
    const { anna, ben, roomId } = await newGroup();
    await ben.client.sendText(roomId, "tomatoes");
    await until(() => lastTextIn(anna, roomId) === "tomatoes");

    if (what === "an absence") await anna.close();
    else server.controls.delay("/sync", 500, 2);
    await ben.client.sendText(roomId, "plums");
    const eventId = await ben.client.sendText(roomId, "cherries");
    for (const emoji of "🍒🍅🌶🥕🥦") await ben.client.sendReaction(roomId, eventId, emoji);
    const later = what === "an absence" ? await signIn({ address: anna.address }) : anna;
    await expect.poll(() => lastTextIn(later, roomId), { timeout: 5000 }).toBe("cherries");
  },
);

it("shows reactions to the last message that were sent while the device was offline, also on a new device", async () => {
  const { anna, ben, roomId } = await newGroup();
  const eventId = await ben.client.sendText(roomId, "plums");
  await until(() => lastTextIn(anna, roomId) === "plums");
  await anna.close();
  for (const emoji of ["🍑", "🍒"]) await ben.client.sendReaction(roomId, eventId, emoji);
  for (const device of ["", "-phone"]) {
    const later = await signIn({ address: anna.address, device });
    await expect.poll(() => shownRoom(later.state, roomId)?.lastMessageReaction?.emoji).toBe("🍒");
  }
});

it("waits at a start until a slow device has loaded all its rooms", async () => {
  const anna = await signIn();
  for (let n = 0; n < 25; n++) await anna.client.createRoom({ name: `Bed ${n}` });
  await until(() => anna.state.rooms.sortedRooms.value.length === 25);
  await anna.client.client!.store.save(true);
  await anna.close();
  vi.stubGlobal("scheduler", { yield: () => sleep(1000) }); // a long pause after each batch of rooms
  const later = await signIn({ address: anna.address });
  expect(later.client.getRooms()).toHaveLength(25);
  vi.unstubAllGlobals();
});

it("stores only the last of several messages sent while the page was closed, even if the first sync is slow", async () => {
  const { anna, ben, roomId } = await newGroup();
  await until(() => anna.membershipOf(roomId) === "join");
  await anna.client.client!.store.save(true);
  await anna.close();
  const first = await ben.client.sendText(roomId, "plums");
  await ben.client.sendText(roomId, "pears");
  const slowSync = Promise.withResolvers<void>();
  const { fetch } = globalThis;
  const fetching = vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const response = await fetch(input, init);
    if (String(input).includes("/sync")) await slowSync.promise;
    return response;
  });
  const later = await signIn({ address: anna.address });
  slowSync.resolve();
  await until(() => lastTextIn(later, roomId) === "pears");
  expect(await later.kit.messages.getByEventId(first)).toBeUndefined();
  fetching.mockRestore();
});

it("shows and counts messages that arrived while the disk was full, once it has space again", async () => {
  const { anna, ben, roomId } = await newGroup();
  const errors = vi.spyOn(console, "error").mockImplementation(() => {});
  const storing = vi.spyOn(anna.kit.db, "changeMessages").mockRejectedValue(new Error("disk full"));
  await ben.client.sendText(roomId, "tomatoes");
  await until(() => errors.mock.calls.length);
  await sleep(500);
  storing.mockRestore();
  await until(() => lastTextIn(anna, roomId) === "tomatoes", 8000);
  await until(() => shownRoom(anna.state, roomId)?.unreadCount === 1, 8000);
  errors.mockRestore();
});

it("decrypts last messages, and stores them decrypted", async () => {
  const { anna, ben, roomId } = await pair();
  await ben.say(roomId, "a secret");
  await until(() => lastTextIn(anna, roomId) === "a secret");
  await until(async () => (await anna.kit.rooms.getRoom(roomId))?.lastMessagePreview === "a secret");
  await endAll();
  const offline = await signIn({ address: anna.address, offline: true });
  await until(() => lastTextIn(offline, roomId) === "a secret");
});

describe("decrypts a last message", () => {
  const previewIn = ({ state }: Device, roomId: string) => roomOf(state, roomId)?.lastMessagePreview;

  /** An account whose page was closed when somebody sent it "a secret". */
  async function missSecret() {
    const { anna, ben, roomId } = await pair();
    await anna.close();
    await ben.say(roomId, "a secret");
    return { address: anna.address, roomId };
  }

  it("that was stored just before the page closed", async () => {
    const { address, roomId } = await missSecret();
    const decrypting = vi.spyOn(DecryptionWorker.prototype, "decryptMessageNow").mockReturnValue(new Promise(() => {}));
    const closedPage = await signIn({ address });
    await until(() => previewIn(closedPage, roomId) === "[encrypted]" && decrypting.mock.calls.length);
    await closedPage.close();
    decrypting.mockRestore();
    const page = await signIn({ address });
    await until(() => previewIn(page, roomId) === "a secret");
  });

  it("that could not be stored decrypted while the disk was full", async () => {
    const { address, roomId } = await missSecret();
    const fullDisk = () => {
      throw new DOMException("no room on the disk", "QuotaExceededError");
    };
    vi.spyOn(DecryptionWorker.prototype, "decryptMessageNow").mockImplementationOnce(async () => {
      const writing = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(fullDisk);
      setTimeout(() => writing.mockRestore(), 4000);
      return fullDisk();
    });
    const anna = await signIn({ address });
    await until(() => previewIn(anna, roomId) === "a secret");
  });
});

it("a new device requests keys for the latest rooms only, and for others when they are scrolled into view", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  await Promise.all(Array.from({ length: 100 }, () => ben.client.createRoom({ name: "Earlier" })));
  const rooms: string[] = [];
  // three more than the device requests keys for
  for (let n = 0; n < 23; n++) {
    rooms.push((await ben.client.createRoom({ name: `Room ${n}`, invite: [anna.userId] })).room_id);
    await until(() => ben.client.getRoom(rooms[n]));
    await ben.say(rooms[n], `Text ${n}`);
  }
  await ben.close();
  await forgetClient(ben);
  /** The preview of the latest room at the time when the oldest one is stored. */
  let latestPreview: unknown;
  const { writeMessages } = EventWriter.prototype;
  const writing = vi.spyOn(EventWriter.prototype, "writeMessages");
  writing.mockImplementation(async function (this: InstanceType<typeof EventWriter>, messages, reactions) {
    if (messages.some(({ roomId }) => roomId === rooms[0]))
      latestPreview = (await this["db"].rooms.get(rooms[22]))?.lastMessagePreview;
    await writeMessages.call(this, messages, reactions);
  });
  const phone = await signIn({ address: ben.address, device: "-phone" });
  const previewOf = (roomId: string) => storedRoom(phone, roomId)?.lastMessagePreview;
  await until(() => rooms.every((roomId, n) => previewOf(roomId) === (n < 3 ? "[encrypted]" : `Text ${n}`)));
  expect(latestPreview).toBe("Text 22"); // decrypted first
  writing.mockRestore();
  await sleep(1000); // decryption is retried after a short debounce
  expect(phone.state.hcrypto.value!.rooms.size).toBe(20);
  phone.run(() => ensureRoomsLoaded(phone.state, [rooms[0]]));
  await until(() => previewOf(rooms[0]) === "Text 0");
  expect(phone.state.hcrypto.value!.rooms.size).toBe(21);
});

it("shows the newest unsent message as the last one, and later that it was read", async () => {
  const { anna, ben, roomId } = await pair();
  await until(() => storedRoom(anna, roomId));
  const write = (content: string) => anna.kit.messages.createLocal({ roomId, senderId: anna.address, content });
  const send = async ({ clientId, content }: Awaited<ReturnType<typeof write>>) => {
    const eventId = await anna.say(roomId, content, clientId);
    await until(() => anna.client.getRoom(roomId)?.findEventById(eventId));
    await anna.kit.messages.confirmSent(clientId, eventId);
    return eventId;
  };
  const lastMessage = () => anna.state.rooms.sortedRooms.value[0]?.lastMessage;
  const [first, second] = [await write("first"), await write("second")];
  await send(first);
  await expect.poll(lastMessage).toMatchObject({ content: "second", status: "sending" });
  await ben.client.sendReadReceipt(roomId, await send(second));
  await expect.poll(lastMessage).toMatchObject({ content: "second", status: "read" });
});

it("a room that was left while the disk was full doesn't return to the list", async () => {
  const anna = await signIn();
  const { room_id: roomId } = await anna.client.createRoom({ name: "Garden" });
  await until(async () => (await anna.kit.rooms.getRoom(roomId))?.membership === "join");
  const full = new Error("no room on the disk");
  const storing = vi.spyOn(anna.kit.rooms, "bulkSyncRooms").mockRejectedValue(full);
  await anna.client.sendStateEvent(roomId, "m.room.name", { name: "Club" });
  await until(() => anna.listed().join() === "Club");
  vi.spyOn(anna.kit.rooms, "tombstoneRoom").mockRejectedValueOnce(full);
  await anna.run(() => leaveGroup(anna.state, roomId));
  storing.mockRestore();
  await until(async () => (await anna.kit.rooms.getRoom(roomId))?.isDeleted);
  await sleep(1000);
  expect(anna.listed()).toEqual([]);
});

it("removes a room that was left on another device, even if the client has lost its data", async () => {
  const anna = await signIn();
  const { room_id: left } = await anna.client.createRoom({ name: "Garden" });
  await anna.client.createRoom({ name: "Kitchen" });
  await until(async () => (await anna.kit.rooms.getAllRooms()).length === 2);
  await anna.close();
  const otherDevice = await signIn({ address: anna.address, device: "other" });
  expect(await otherDevice.run(() => leaveGroup(otherDevice.state, left))).toBe(true);
  await otherDevice.client.client!.store.deleteAllData();
  await otherDevice.close();
  const later = await signIn({ address: anna.address });
  await until(() => later.listed().join() === "Kitchen");
  expect(later.client.getRoom(left)).toBeNull();
  expect((await later.kit.rooms.getRoom(left))?.isDeleted).toBe(true);
});

it("removes a group that the server's administrator has deleted, although no sync reports it", async () => {
  const anna = await signIn();
  const { room_id: roomId } = await anna.client.createRoom({ name: "Garden" });
  await until(() => anna.listed().length);
  const { fetch } = globalThis;
  const fetching = vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const response = await fetch(input, init);
    if (!String(input).includes("/sync?")) return response;
    const { rooms, ...rest } = await response.json();
    return Response.json({ ...rest, rooms: { ...rooms, leave: {} } });
  });
  anna.client.noticeNetworkChange(); // ends the waiting request
  await sleep(200);
  await anna.client.client!.leave(roomId);
  await sleep(500);
  expect(anna.listed()).toEqual(["Garden"]);
  await anna.run(() => runStaleRoomCleanup(anna.state));
  await until(() => !anna.listed().length);
  fetching.mockRestore();
});

it("removes rooms that the account left, declined or was kicked from, but keeps one that it could not leave", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const invite = async (name: string) => (await ben.client.createRoom({ name, invite: [anna.userId] })).room_id;
  const rooms = [await invite("left"), await invite("declined"), await invite("kicked"), await invite("kept")];
  const [left, declined, kicked, kept] = rooms;
  await until(() => anna.listed().length === 4);
  for (const roomId of [left, kicked, kept]) await anna.run(() => acceptInvite(anna.state, roomId));
  await until(() => anna.membershipOf(kept) === "join");

  vi.spyOn(anna.client, "leaveRoom").mockImplementationOnce(async () => {
    const meanwhile = await ben.client.sendText(kept, "Stay!");
    await until(() => anna.kit.messages.getByEventId(meanwhile));
    throw new Error("refused");
  });
  await anna.run(() => deleteChat(anna.state, kept));
  expect(await anna.kit.rooms.getRoom(kept)).not.toHaveProperty("deletedUpTo"); // otherwise its messages would be deleted later
  await until(() => anna.listed().includes("kept"));
  await until(() => lastTextIn(anna, kept) === "Stay!");
  await Promise.all([
    anna.run(() => leaveGroup(anna.state, left)),
    anna.run(() => declineInvite(anna.state, declined)),
    ben.client.kick(kicked, anna.userId),
  ]);
  await until(() => anna.membershipOf(kicked) === "leave");
  await until(() => anna.listed().join() === "kept");
  const lastSystemMessage = (roomId: string) => shownRoom(ben.state, roomId)?.lastMessage?.systemMeta?.template;
  await until(() => lastSystemMessage(declined) === "system.declined" && lastSystemMessage(left) === "system.left");
  await endAll();
  const offline = await signIn({ address: anna.address, offline: true });
  await until(() => offline.state.rooms.storedRoomsReady.value);
  expect(offline.listed()).toEqual(["kept"]);
  expect(await offline.run(() => leaveGroup(offline.state, kept))).toBe(false);
  await until(() => offline.listed().join() === "kept");
});

it("leaves ten of many chats in parallel and the others after them, although the server rejects some requests", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  for (let i = 0; i < 12; i++) await ben.client.createRoom({ name: `Sale ${i}`, invite: [anna.userId] });
  await until(() => anna.listed().length === 12);
  const leaveRoom = anna.client.leaveRoom.bind(anna.client);
  let running = 0;
  let maxRunning = 0;
  vi.spyOn(anna.client, "leaveRoom").mockImplementation((roomId) => {
    running++;
    maxRunning = Math.max(maxRunning, running);
    return leaveRoom(roomId).finally(() => running--);
  });
  server.controls.fail("/leave", 429, "M_LIMIT_EXCEEDED", 3);
  const ids = anna.state.rooms.sortedRooms.value.map(({ id }) => id);
  expect(await anna.run(() => Promise.all(ids.map((id) => declineInvite(anna.state, id))))).not.toContain(false);
  expect(maxRunning).toBe(10);
});

it("a deleted chat that is joined again has none of its old messages, on any device", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const phone = await signIn({ address: anna.address, device: "-phone" });
  const { room_id: roomId } = await ben.client.createRoom({ name: "Garden", invite: [anna.userId] });
  await until(() => anna.membershipOf(roomId) === "invite");
  await anna.run(() => acceptInvite(anna.state, roomId));
  const old = await ben.client.sendText(roomId, "old");
  for (const { kit } of [anna, phone]) await until(() => kit.messages.getByEventId(old));
  await until(() => shownRoom(anna.state, roomId)?.lastMessage);
  anna.state.conversation.forwardingByRoom.value = new Map([[roomId, { messages: [], withSender: true }]]);
  server.controls.delay("/leave", 1000);
  const leaving = anna.run(() => deleteChat(anna.state, roomId));
  const meanwhile = await ben.client.sendText(roomId, "Still there?");
  expect(await leaving).toBe(true);
  expect(anna.state.conversation.forwardingByRoom.value.size).toBe(0);
  await until(async () => !(await anna.kit.messages.getByEventId(old))); // the event of her leaving may still arrive

  await ben.client.invite(roomId, anna.userId);
  await until(() => anna.listed().length);
  await anna.run(() => acceptInvite(anna.state, roomId));
  const later = await ben.client.sendText(roomId, "new");
  for (const { kit, run, state } of [anna, phone]) {
    await until(() => kit.messages.getByEventId(later));
    await run(() => loadRoomMessages(state, roomId));
    await until(async () => !(await kit.messages.getByEventId(old)));
    await until(() => kit.messages.getByEventId(meanwhile));
  }
});

it("deletes the messages of a chat that was deleted just before the page was closed", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({ name: "Garden", invite: [anna.userId] });
  await anna.client.joinRoom(roomId);
  const old = await ben.client.sendText(roomId, "old");
  await until(() => anna.kit.messages.getByEventId(old));
  await until(() => shownRoom(anna.state, roomId)?.lastMessage);
  await anna.client.client!.store.save(true);
  const leave = anna.client.leaveRoom.bind(anna.client);
  vi.spyOn(anna.client, "leaveRoom").mockImplementation((id) => leave(id).then(() => new Promise(() => {})));
  void anna.run(() => deleteChat(anna.state, roomId));
  await until(() => ben.client.getRoom(roomId)?.getMember(anna.userId)?.membership === "leave");
  await anna.close();
  server.controls.delay("/sync", 1000, 9);
  const { kit, listed } = await signIn({ address: anna.address });
  await until(async () => !(await kit.messages.getByEventId(old)));
  expect(listed()).toEqual([]);
});

it("accepting an invitation to a chat that everybody has left removes the invitation", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({ invite: [anna.userId], is_direct: true });
  await until(() => anna.listed().length);
  await ben.client.leaveRoom(roomId);
  expect(await anna.run(() => acceptInvite(anna.state, roomId))).toBe(false);
  expect(useToast().message.value).toBe("Nobody is left in this chat. The invitation is gone.");
  await until(() => anna.membershipOf(roomId) !== "invite" && !anna.listed().length);
});

it("shows a new invitation to a room that was left, although the disk is full", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({ name: "Garden", invite: [anna.userId] });
  await until(() => anna.listed().length);
  await anna.run(() => declineInvite(anna.state, roomId));
  const storing = vi.spyOn(anna.kit.rooms, "bulkSyncRooms").mockRejectedValue(new Error("no room on the disk"));
  await ben.client.invite(roomId, anna.userId);
  await until(() => anna.listed().length);
  await until(() => storing.mock.calls.flat(2).some(({ membership }) => membership === "invite"));
  await anna.kit.rooms.updateRoom(roomId, { lastReadOutboundTs: 1 }); // another change of the stored row, which still says "left"
  await until(() => storedRoom(anna, roomId)?.lastReadOutboundTs === 1);
  await until(() => anna.listed().length);
  storing.mockRestore();
});

it.each(["leave", "forget"])("shows a new invitation that arrives before the response to %s", async (request) => {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({ name: "Garden", invite: [anna.userId] });
  await until(() => anna.listed().length);
  await anna.run(() => acceptInvite(anna.state, roomId));
  const { http } = anna.client.client!;
  const authedRequest = http.authedRequest.bind(http);
  vi.spyOn(http, "authedRequest").mockImplementation(async (method, path, ...rest) => {
    const response = await authedRequest(method, path, ...rest);
    if (path.endsWith(request)) {
      await ben.client.invite(roomId, anna.userId);
      await until(() => anna.membershipOf(roomId) === "invite");
      await sleep(500); // the list has been sorted in the meantime
    }
    return response as never;
  });
  await anna.run(() => deleteChat(anna.state, roomId));
  await until(() => storedRoom(anna, roomId)?.membership === "invite");
});

it("joining a group again while it is being left works", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({ name: "Garden", preset: "public_chat" as never });
  await anna.run(() => joinRoomById(anna.state, roomId));
  await until(() => anna.membershipOf(roomId) === "join");
  server.controls.delay("/leave", 500);
  void anna.run(() => leaveGroup(anna.state, roomId));
  await anna.run(() => joinRoomById(anna.state, roomId));
  expect((await anna.client.client!.getJoinedRooms()).joined_rooms).toEqual([roomId]);
  await until(() => anna.listed().length);
  expect(anna.state.activeRoomId.value).toBe(roomId);
});

it("counts a message from a push notification once, before and after the sync returns it", async () => {
  const { anna, ben, roomId } = await newGroup();
  server.controls.delay("/sync", 3000, 4); // the requests that are already waiting are not delayed
  await ben.client.sendText(roomId, "tomatoes");
  await until(() => storedRoom(anna, roomId)?.unreadCount === 1);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await until(() => storedRoom(anna, roomId)?.unreadCount === 0);

  const pushedId = await ben.client.sendText(roomId, "beans");
  const time = Date.now() + 60_000;
  await anna.kit.rooms.optimisticUpdateFromPush(roomId, "New message", time, undefined, undefined, pushedId);
  addPushedEvent(anna.state, roomId, pushedId);
  for (const preview of ["New message", "beans"]) {
    await until(() => storedRoom(anna, roomId)?.lastMessagePreview === preview);
    expect(await anna.run(() => recountUnread(anna.state, roomId))).toBe(1);
  }
});
