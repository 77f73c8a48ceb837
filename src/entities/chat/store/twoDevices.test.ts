import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, newAddress, signIn } from "./testAccounts";
import { open, sees } from "./testConversations";
import { afterAll, afterEach, expect, it, vi } from "vitest";

const { getDisplayName } = await import("./people/displayNames");
const { setContactAlias } = await import("./people/contactAliases");
const { clearedAtOf, clearHistory } = await import("./conversation/clearedHistory");
const { shownRoom } = await import("./rooms/roomMirror");
const { loadRoomMessages } = await import("./conversation/loadHistory");
const { setActiveRoom } = await import("./conversation/openRoom");
const { pollContent } = await import("#entities/chat/outbox/eventContent");
const { toggleReaction } = await import("#entities/chat/outbox/index");
const { handleTimelineEvent } = await import("./events/liveEvents");
const { markRoomAsRead } = await import("./reading/moveReadMarker");
const { refreshRoomsNow } = await import("./rooms/refreshRooms");
const { setRoomMute, syncMutedRoomsFromMatrix } = await import("./rooms/pinnedAndMutedRooms");
const { declineInvite, deleteChat } = await import("./members/leavingRooms");
const { findOrCreateDirectRoom } = await import("#entities/chat/contacts/directRoom");
const { sleep } = await import("#shared/lib/async/timeout");
const { useToast } = await import("#shared/lib/page/toast");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

async function twoDevices() {
  const address = newAddress();
  return [await signIn({ address }), await signIn({ address, device: "-phone" })];
}

it("syncs contact aliases between devices, including offline changes", async () => {
  const [laptop, phone] = await twoDevices();
  const [ben, eva] = [newAddress(), newAddress()];
  const nameOn = (device: typeof phone, who: string) => device.run(() => getDisplayName(device.state, who));
  await Promise.all([
    laptop.run(() => setContactAlias(laptop.state, ben, " Benny ")),
    laptop.run(() => setContactAlias(laptop.state, eva, "Evi")),
  ]);
  await until(() => nameOn(phone, ben) === "Benny" && nameOn(phone, eva) === "Evi");

  server.controls.fail("account_data", 503, "M_UNKNOWN", 1);
  await phone.run(() => setContactAlias(phone.state, ben, ""));
  await until(() => nameOn(phone, ben) !== "Benny");
  await laptop.run(() => setContactAlias(laptop.state, eva, "Eva"));
  await until(() => nameOn(phone, eva) === "Eva" && nameOn(laptop, ben) === nameOn(phone, ben));
  expect(await phone.kit.users.getAllAliases()).toEqual(await laptop.kit.users.getAllAliases());
  const tablet = await signIn({ address: laptop.address, device: "-tablet" });
  await until(() => nameOn(tablet, eva) === "Eva");
});

it("keeps the names that another device has given to contacts while this one was asleep", async () => {
  const [laptop, phone] = await twoDevices();
  const [ben, zoe] = [newAddress(), newAddress()];
  const rename = async ({ run, state, client }: typeof phone, who: string, name: string) => {
    await run(() => setContactAlias(state, who, name));
    await until(() => JSON.stringify(client.getAccountData("m.merelin.contact_aliases")).includes(name));
  };
  server.controls.hang("/sync", 99);
  laptop.client.noticeNetworkChange();
  await rename(phone, zoe, "Zo");
  await phone.close();
  await rename(laptop, ben, "Benny"); // before its next sync
  server.controls.clearFaults();
  const tablet = await signIn({ address: laptop.address, device: "-tablet" });
  const nameOf = (who: string) => tablet.run(() => getDisplayName(tablet.state, who));
  await until(() => nameOf(ben) === "Benny");
  expect(nameOf(zoe)).toBe("Zo");
});

it("sends names that were given to several contacts on a slow line together", async () => {
  const { client, run, state } = await signIn();
  const write = vi.spyOn(client, "changeAccountData");
  server.controls.delay(/account_data/, 200, 99);
  for (let n = 0; n < 6; n++) {
    await run(() => setContactAlias(state, newAddress(), "Benny"));
    await sleep(20);
  }
  await until(() => Object.keys(client.getAccountData("m.merelin.contact_aliases")?.aliases ?? {}).length === 6);
  expect(write.mock.calls.length).toBeLessThan(6);
  server.controls.clearFaults();
});

it("shares contact aliases with an earlier version, but ignores outdated ones from the server", async () => {
  const TYPE = "m.merelin.contact_aliases";
  type Aliases = Record<string, { name: string; updatedAt: number }>;
  const [ben, eva] = [newAddress(), newAddress()];
  const laptop = await signIn();
  const nameOn = (device: typeof laptop, who: string) => device.run(() => getDisplayName(device.state, who));
  const nameEva = (name: string) => laptop.run(() => setContactAlias(laptop.state, eva, name));
  const unencryptedAliases = () => (laptop.client.getAccountData(TYPE)?.aliases ?? {}) as Aliases;
  await nameEva("Evi");
  await until(() => unencryptedAliases()[eva]?.name === "Evi");
  const aliases = { ...unencryptedAliases(), [ben]: { name: "Benny", updatedAt: Date.now() } };
  await laptop.client.changeAccountData(TYPE, () => ({ aliases })); // by the earlier version
  await until(() => nameOn(laptop, ben) === "Benny");

  await nameEva("Eva");
  await until(() => unencryptedAliases()[eva].name === "Eva");
  await until(() => laptop.client.getAccountData("m.merelin.sealed_aliases"));
  await endAll();
  const phone = await signIn({ address: laptop.address, device: "-phone" });
  await phone.client.changeAccountData(TYPE, () => ({ aliases }));
  const tablet = await signIn({ address: laptop.address, device: "-tablet" });
  await until(() => nameOn(tablet, eva) === "Eva" && nameOn(tablet, ben) === "Benny");
});

it("keeps unsent messages when another device clears the history", async () => {
  const [laptop, phone] = await twoDevices();
  const { room_id: roomId } = await laptop.client.createRoom({ name: "Garden" });
  await until(() => phone.membershipOf(roomId) === "join" && shownRoom(phone.state, roomId));
  phone.kit.outbox.setOnline(false);
  const write = (content: string) =>
    phone.kit.outbox.submit({ roomId, senderId: phone.address, content }, "send_message", { content });
  for (const text of ["one", "two"]) await write(text);
  await phone.kit.messages.markFailed((await write("three")).clientId);
  const last = await laptop.client.sendText(roomId, "old");
  await until(() => phone.kit.messages.getByEventId(last));
  await until(() => shownRoom(laptop.state, roomId)?.lastMessage?.content === "old");
  await laptop.run(() => clearHistory(laptop.state, roomId));
  await until(async () => !(await phone.kit.messages.getByEventId(last)));
  expect((await phone.kit.messages.getMessages(roomId)).map(({ content }) => content)).toEqual(["one", "two", "three"]);
  expect(await phone.kit.db.pendingOps.count()).toBe(3);
  await until(() => shownRoom(phone.state, roomId)?.lastMessage?.content === "three");
});

it("clears a history on all devices up to the newest message, even if the device's clock is wrong", async () => {
  const [laptop, phone] = await twoDevices();
  const ben = await signIn();
  const { room_id: roomId } = await laptop.client.createRoom({ name: "Garden", invite: [ben.userId] });
  await ben.client.joinRoom(roomId);
  const old = await ben.client.sendText(roomId, "old");
  const lastText = (device: typeof phone) => shownRoom(device.state, roomId)?.lastMessage?.content;
  await until(() => lastText(laptop) === "old" && lastText(phone) === "old");

  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 3_600_000);
  await laptop.run(() => clearHistory(laptop.state, roomId));
  vi.mocked(Date.now).mockRestore();
  await until(() => !lastText(laptop) && !lastText(phone));
  phone.run(() => setActiveRoom(phone.state, roomId));
  await phone.run(() => loadRoomMessages(phone.state, roomId));
  expect(await phone.run(() => phone.timeline.showAround(old))).toBe("unknown");
  expect(phone.shown()).toEqual([]);
  expect(lastText(phone)).toBeUndefined();
  const tablet = await signIn({ address: laptop.address, device: "-tablet" });
  await until(() => shownRoom(tablet.state, roomId));
  expect(lastText(tablet)).toBeUndefined();
  await until(async () => (await tablet.kit.rooms.getRoom(roomId))?.clearedAtTs);
  await ben.client.sendText(roomId, "new");
  await until(() => lastText(laptop) === "new" && lastText(phone) === "new");
});

it("keeps a message cleared that another device has cleared while this one was asleep", async () => {
  const [laptop, phone] = await twoDevices();
  const { room_id: roomId } = await laptop.client.createRoom({ name: "Garden" });
  const lastText = ({ state }: typeof phone) => shownRoom(state, roomId)?.lastMessage?.content;
  await laptop.client.sendText(roomId, "old");
  await until(() => lastText(laptop) === "old" && lastText(phone) === "old");
  laptop.client.client!.stopClient();
  await phone.client.sendText(roomId, "new");
  await until(() => lastText(phone) === "new");
  await phone.run(() => clearHistory(phone.state, roomId));
  await phone.close();
  await laptop.run(() => clearHistory(laptop.state, roomId)); // before its next sync
  const tablet = await signIn({ address: laptop.address, device: "-tablet" });
  await until(async () => (await tablet.kit.rooms.getRoom(roomId))?.clearedAtTs);
  expect(lastText(tablet)).toBeUndefined();
});

it("keeps later messages after a device with a clock far ahead has cleared the history", async () => {
  const [laptop, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await laptop.client.createRoom({ name: "Garden", invite: [ben.userId] });
  await ben.client.joinRoom(roomId);
  await ben.client.sendText(roomId, "old");
  const lastText = (device: typeof ben) => shownRoom(device.state, roomId)?.lastMessage?.content;
  await until(() => lastText(laptop) === "old");
  await laptop.client.setRoomAccountData(roomId, "m.merelin.clear_history", { cleared_at_ts: Date.now() + 1e10 });
  await until(() => !lastText(laptop));
  await ben.client.sendText(roomId, "new");
  await until(() => lastText(laptop) === "new");
  const phone = await signIn({ address: laptop.address, device: "-phone" });
  await until(() => lastText(phone) === "new");
});

it("keeps messages that arrive before a clearing time in the future can be corrected", async () => {
  const [laptop, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await laptop.client.createRoom({ name: "Garden", invite: [ben.userId] });
  await ben.client.joinRoom(roomId);
  const lastText = () => shownRoom(laptop.state, roomId)?.lastMessage?.content;
  const receive = async (text: string) => {
    await ben.client.sendText(roomId, text);
    await until(() => lastText() === text);
  };
  await receive("old");
  const isUpToDate = vi.spyOn(laptop.client, "isUpToDate").mockReturnValue(false);
  const startTimer = vi.spyOn(laptop.state.timers, "start");
  const correctionTimer = () => startTimer.mock.calls.find(([key]) => key.startsWith("cleared time"));
  await laptop.client.setRoomAccountData(roomId, "m.merelin.clear_history", { cleared_at_ts: Date.now() + 1e10 });
  await until(correctionTimer);
  await receive("new");
  isUpToDate.mockRestore();
  const [key, , correct] = correctionTimer()!;
  laptop.state.timers.clear(key);
  correct();
  await until(() => clearedAtOf(laptop.state, roomId));
  expect(lastText()).toBe("new");
});

it("keeps a person blocked whom another device has blocked before a failed request is repeated", async () => {
  const [laptop, phone] = await twoDevices();
  const [ben, zoe] = ["5be", "520e"].map((name) => laptop.client.matrixId(name));
  server.controls.dropAnswer(/PUT.*ignored/);
  const blocking = laptop.client.setIgnored(ben, true);
  await until(() => phone.client.isMatrixUserIgnored(ben));
  await phone.client.setIgnored(zoe, true);
  await blocking;
  expect(laptop.client.getIgnoredMatrixUserIds()).toEqual(expect.arrayContaining([ben, zoe]));
});

/**
 * Another person, Ben, invites the user and sends a text. Both devices have the invitation, and the phone can accept it with
 * `join`. `inviteAgain` waits until both devices have left the chat; Ben then invites the user again, who joins and opens it.
 */
async function inviteToChat(text: string) {
  const [[laptop, phone], ben] = [await twoDevices(), await signIn()];
  const roomId = (await findOrCreateDirectRoom(ben.client, laptop.address))!;
  await ben.client.sendText(roomId, text);
  const untilMembership = (membership?: string) =>
    until(() => [laptop, phone].every(({ state }) => shownRoom(state, roomId)?.membership === membership));
  await untilMembership("invite");
  const join = async () => {
    await phone.client.joinRoom(roomId);
    await untilMembership("join");
  };
  const inviteAgain = async () => {
    await untilMembership(undefined);
    await ben.client.invite(roomId, laptop.userId);
    await untilMembership("invite");
    await join();
    await open(phone, roomId);
  };
  return { laptop, phone, ben, roomId, join, inviteAgain };
}

it("keeps the messages of a person whose first invitation was declined", async () => {
  const { laptop, phone, roomId, inviteAgain } = await inviteToChat("It's me, from school");
  await laptop.run(() => declineInvite(laptop.state, roomId));
  await inviteAgain();
  await sees(phone, ["It's me, from school"]);
});

it("keeps the messages of a chat that could not be left, and those that arrive while it is being deleted", async () => {
  const { laptop, phone, ben, roomId, join, inviteAgain } = await inviteToChat("old");
  await join();
  const receive = async (text: string) => {
    await ben.client.sendText(roomId, text);
    await until(() => shownRoom(phone.state, roomId)?.lastMessage?.content === text);
  };
  server.controls.fail("/leave", 500, "M_UNKNOWN", 9);
  expect(await laptop.run(() => deleteChat(laptop.state, roomId))).toBe(false);
  server.controls.clearFaults();
  await receive("new");
  await open(phone, roomId);
  await sees(phone, ["old", "new"]);

  const leaveRoom = laptop.client.leaveRoom.bind(laptop.client);
  vi.spyOn(laptop.client, "leaveRoom").mockImplementation(async () => {
    await receive("My number is 7");
    await leaveRoom(roomId);
  });
  await laptop.run(() => deleteChat(laptop.state, roomId));
  await inviteAgain();
  await sees(phone, ["My number is 7"]);
});

it("marks a room as read on all devices, also from one on which it was never opened", async () => {
  const address = newAddress();
  const [laptop, ben] = [await signIn({ address }), await signIn()];
  const { room_id: roomId } = await laptop.client.createRoom({ name: "Garden", invite: [ben.userId] });
  await ben.client.joinRoom(roomId);
  await ben.client.sendText(roomId, "one");
  await ben.client.sendPollStart(roomId, pollContent("Two?", ["Yes", "No"]));
  const unread = ({ state }: typeof ben) => state.rooms.sortedRooms.value[0]?.unreadCount;
  await until(() => unread(laptop) === 2);
  const phone = await signIn({ address, device: "-phone" });
  await until(() => unread(phone) === 2);
  await phone.run(() => markRoomAsRead(phone.state, roomId));
  await until(() => !unread(laptop) && !unread(phone));
});

it("syncs mutes, cleared histories and contact aliases that were changed offline", async () => {
  const [laptop, ben] = [await signIn(), newAddress()];
  const { room_id: garden } = await laptop.client.createRoom({ name: "Garden" });
  const { room_id: kitchen } = await laptop.client.createRoom({ name: "Kitchen" });
  const event = await laptop.client.sendText(garden, "old");
  await until(() => shownRoom(laptop.state, garden)?.lastMessage?.content === "old");
  await laptop.run(() => setRoomMute(laptop.state, kitchen, true));
  await laptop.run(() => refreshRoomsNow(laptop.state));

  server.controls.fail(/PUT|DELETE/, 503, "M_UNKNOWN", 4);
  await laptop.run(() => setRoomMute(laptop.state, garden, true));
  await laptop.run(() => setRoomMute(laptop.state, kitchen, false));
  await laptop.run(() => clearHistory(laptop.state, garden));
  vi.mocked(console.warn).mockClear();
  await laptop.run(() => setContactAlias(laptop.state, ben, "Benny"));
  await expect.poll(() => vi.mocked(console.warn).mock.calls.join()).toContain("setContactAlias");
  expect(laptop.state.timers.isRunning("publish aliases")).toBe(true); // it is sent again
  server.controls.clearFaults();
  const muted = ({ state }: typeof laptop) => [...state.rooms.mutedRoomIds.value];
  await laptop.run(() => refreshRoomsNow(laptop.state));
  await expect.poll(() => laptop.client.getMutedRoomIds()).toEqual([garden]);
  expect(muted(laptop)).toEqual([garden]);

  localStorage.clear(); // the other device has its own
  const phone = await signIn({ address: laptop.address, device: "-phone" });
  await expect.poll(() => muted(phone)).toEqual([garden]);
  await until(() => phone.run(() => getDisplayName(phone.state, ben)) === "Benny");
  await until(async () => (await phone.kit.rooms.getRoom(garden))?.clearedAtTs);
  expect(await phone.kit.messages.getById(event)).toBeUndefined();
  await phone.client.setRoomMuted(garden, false);
  await phone.run(() => refreshRoomsNow(phone.state));
  await expect.poll(() => muted(phone)).toEqual([]);
});

it("sends a contact's name only once if the server refuses it", async () => {
  const { run, state } = await signIn();
  vi.mocked(console.warn).mockClear();
  server.controls.fail(/PUT.*aliases/, 403, "M_FORBIDDEN");
  await run(() => setContactAlias(state, newAddress(), "Benny"));
  await expect.poll(() => vi.mocked(console.warn).mock.calls.join()).toContain("setContactAlias");
  expect(state.timers.isRunning("publish aliases")).toBe(false);
});

it("doesn't send names for users of other servers again and again", async () => {
  const { client, run, state } = await signIn();
  const write = vi.spyOn(client, "changeAccountData");
  await run(() => setContactAlias(state, "@ben:elsewhere", "Benny"));
  await sleep(200);
  expect(write).not.toHaveBeenCalled();
  expect(run(() => getDisplayName(state, "@ben:elsewhere"))).toBe("Benny");
});

it("keeps a room muted that another device has muted, although an older list arrives later", async () => {
  const { client, run, state } = await signIn();
  const { room_id: roomId } = await client.createRoom({ name: "Garden" });
  let respond = (_mutedIds: string[]) => {};
  vi.spyOn(state.service, "getMutedRoomIds").mockReturnValueOnce(new Promise((resolve) => (respond = resolve)));
  const syncing = run(() => syncMutedRoomsFromMatrix(state));
  await client.setRoomMuted(roomId, true);
  const muted = () => [...state.rooms.mutedRoomIds.value];
  await expect.poll(muted).toEqual([roomId]);
  respond([]);
  await syncing;
  expect(muted()).toEqual([roomId]);
});

it.each([
  ["unmutes a room that was muted a moment before", [true, false]],
  ["keeps a room muted that was unmuted for a moment", [true, false, true]],
])("%s, although the connection is slow and then fails", async (_what, choices) => {
  const { client, run, state } = await signIn();
  const { room_id: roomId } = await client.createRoom({ name: "Garden" });
  server.controls.delay(/PUT.*global.room/, 500);
  const requests: Promise<void>[] = [];
  for (const isMuted of choices) {
    requests.push(run(() => setRoomMute(state, roomId, isMuted)));
    await sleep(50);
  }
  await requests[0];
  const expected = choices.at(-1) ? [roomId] : [];
  server.controls.fail(expected.length ? /PUT.*global.room/ : "DELETE", 503, "M_UNKNOWN");
  await Promise.all(requests);
  await run(() => syncMutedRoomsFromMatrix(state)); // the next attempt
  expect(await client.getMutedRoomIds()).toEqual(expected);
  expect([...state.rooms.mutedRoomIds.value]).toEqual(expected);
});

it("mutes rooms that another device has muted, and still counts their unread messages", async () => {
  const laptop = await signIn();
  const { room_id: roomId } = await laptop.client.createRoom({ name: "Garden" });
  await laptop.run(() => setRoomMute(laptop.state, roomId, true));
  localStorage.clear(); // the other device has its own
  const phone = await signIn({ address: laptop.address, device: "-phone" });
  const muted = () => [...phone.state.rooms.mutedRoomIds.value];
  await expect.poll(muted).toEqual([roomId]);
  for (const rooms of [[], [roomId]]) {
    await laptop.client.setRoomMuted(roomId, !!rooms.length); // while both are open
    await expect.poll(muted).toEqual(rooms);
  }

  const ben = await signIn();
  await laptop.client.invite(roomId, ben.userId);
  await ben.client.joinRoom(roomId);
  const unread = ({ state }: typeof ben) => state.rooms.sortedRooms.value[0]?.unreadCount;
  for (const count of [1, 2]) {
    await ben.client.sendText(roomId, "one more");
    await until(() => unread(laptop) === count);
  }
  await endAll();
  const again = await signIn({ address: laptop.address });
  await until(() => again.client.getSyncState() === "SYNCING");
  await again.run(() => refreshRoomsNow(again.state));
  expect(unread(again)).toBe(2);
});

it("reports that the open chat has ended only if another person has ended it", async () => {
  const [[laptop, phone], ben] = [await twoDevices(), await signIn()];
  const { message } = useToast();
  /** The message that the laptop shows when its open chat is ended by `end`. */
  const messageAfter = async (end: (roomId: string) => Promise<unknown>) => {
    const { room_id: roomId } = await ben.client.createRoom({ name: "Garden", invite: [laptop.userId] });
    await laptop.client.joinRoom(roomId);
    await until(() => [laptop, phone].every((device) => shownRoom(device.state, roomId)?.membership === "join"));
    laptop.run(() => setActiveRoom(laptop.state, roomId));
    message.value = "";
    await end(roomId);
    await until(() => !laptop.state.activeRoomId.value);
    return message.value;
  };
  expect(await messageAfter((roomId) => phone.run(() => deleteChat(phone.state, roomId)))).toBe("");
  expect(await messageAfter((roomId) => ben.client.kick(roomId, laptop.userId))).toContain("no longer a member");
});

it("replaces a reaction from another device that arrived while the client was restarting", async () => {
  const [[laptop, phone], ben] = [await twoDevices(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({ name: "Garden", invite: [laptop.userId] });
  await laptop.client.joinRoom(roomId);
  const id = await ben.client.sendText(roomId, "Hello");
  const reactionsAt = async ({ kit }: typeof ben) =>
    Object.keys((await kit.messages.getByEventId(id))?.reactions ?? {}).join();
  await until(async () => (await laptop.kit.messages.getByEventId(id)) && (await ben.kit.messages.getByEventId(id)));

  const { client } = laptop.client;
  const received: Parameters<typeof handleTimelineEvent>[] = [];
  laptop.client.setHandlers({ onTimeline: (event, room) => void received.push([laptop.state, event, room]) });
  await phone.client.sendReaction(roomId, id, "❤️");
  await until(() => received.length);
  laptop.client.client = null;
  await laptop.run(() => handleTimelineEvent(...received[0]));
  await until(async () => (await reactionsAt(laptop)) === "❤️");
  laptop.client.client = client;
  await laptop.run(() => toggleReaction(laptop.kit.outbox, id, "😂"));
  await until(async () => (await reactionsAt(ben)) === "😂");
});
