import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { group, open, readAll, sees, texts } from "../testConversations";
import { afterAll, afterEach, expect, it, vi } from "vitest";

const { loadRoomMessages } = await import("./loadHistory");
const { markRoomAsRead } = await import("../reading/moveReadMarker");
const { newestTimeIn } = await import("../clientRoom");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("jumps to an old message that is only at the server, and scrolls from there to the newest one", async () => {
  const { anna, ben, roomId, say } = await group();
  const before = await say(60);
  const old = await ben.client.sendText(roomId, "old");
  const after = await say(200);
  // unread messages would be loaded at once, the old one among them
  const unread = () => anna.state.rooms.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await until(() => unread() === 261);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await until(() => !unread());
  await open(anna, roomId);
  await until(() => texts(anna).length);
  const { timeline } = anna;
  const jump = (id: string) => anna.run(() => timeline.showAround(id));

  server.controls.fail("/context/", 502, "M_UNKNOWN", 20);
  expect(await jump(old)).toBe("unreachable");
  server.controls.clearFaults();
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

  // a search finds what is stored before the gap around it is known to be filled
  const { _key, timestamp } = anna.shown()[5];
  const gap = { after: 0, before: timestamp + 1, token: "any" };
  await anna.state.chatDbKitRef.value!.history.changeGaps(roomId, () => [gap]);
  expect(await jump(_key!)).toBe("shown");
});

it("fills the gap between the last synced message and a newer one that the user has jumped to", async () => {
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

/** Opens a group that Eve has just joined, at a reply to a message that only the server has. */
async function openReplyToOldMessage() {
  const { ben, roomId, say } = await group();
  const quoted = await ben.client.sendText(roomId, "Who has the key?");
  await say(100);
  const answer = { msgtype: "m.text", body: "me", "m.relates_to": { "m.in_reply_to": { event_id: quoted } } };
  await ben.client.sendEncryptedText(roomId, answer);
  const eve = await signIn();
  await eve.client.joinRoom(roomId);
  await until(() => eve.client.getRoom(roomId));
  await open(eve, roomId);
  await until(() => texts(eve).at(-1) === "me");
  const quote = { id: quoted, senderId: ben.address, content: "Who has the key?" };
  return { quote, shownQuote: () => eve.shown().find(({ replyTo }) => replyTo)?.replyTo };
}

it("loads the quoted message of an old reply", async () => {
  const { quote, shownQuote } = await openReplyToOldMessage();
  await expect.poll(shownQuote).toMatchObject(quote);
});

it("loads the quoted message once the connection is restored", async () => {
  server.controls.fail("/event/", 502, "M_UNKNOWN", 20);
  const { quote, shownQuote } = await openReplyToOldMessage();
  const error = "[matrix-client] fetchRoomEvent error:";
  await expect.poll(() => console.warn).toHaveBeenCalledWith(error, expect.anything());
  expect(shownQuote()?.content).toBe("");
  server.controls.clearFaults();
  await server.controls.stopPort("main");
  await server.controls.startPort("main");
  await expect.poll(shownQuote).toMatchObject(quote);
});

it("quotes no message of another room, although its members know its id", async () => {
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

it("keeps older messages on screen when a burst arrives", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(60);
  await open(anna, roomId);
  await until(() => texts(anna).length >= 30);
  const first = texts(anna).at(-30)!;
  const arrived = await say(70);
  const fromFirst = () => texts(anna).slice(texts(anna).indexOf(first));
  await expect.poll(fromFirst).toEqual([...said.slice(said.indexOf(first)), ...arrived]);
});

it("keeps older messages on screen when the first room list arrives later", async () => {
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
