import { Preset } from "matrix-js-sdk";
import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { group, open, pair, sees, texts, write } from "../testConversations";
import { afterAll, afterEach, expect, it, vi } from "vitest";

const { loadRoomMessages } = await import("../conversation/loadHistory");
const { refreshRoomsNow } = await import("../rooms/refreshRooms");
const { getJoinRule } = await import("#entities/chat/matrix/index");
const { acceptInvite, joinRoomById } = await import("./joiningRooms");
const { leaveGroup } = await import("./leavingRooms");
const { findOrCreateDirectRoom } = await import("#entities/chat/contacts/directRoom");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("an accepted invitation stays accepted, and the first message is shown, although the sync is late", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await anna.run(() => findOrCreateDirectRoom(anna.client, ben.address)))!;
  await until(() => anna.client.getRoom(roomId));
  await anna.say(roomId, "hello");
  await until(() => ben.listed().length);
  server.controls.hang("/sync", Infinity);
  ben.client.noticeNetworkChange(); // ends the waiting request; the next one gets no response

  expect(await ben.run(() => acceptInvite(ben.state, roomId))).toBe(true);
  await ben.run(() => refreshRoomsNow(ben.state));
  expect(ben.state.rooms.storedRoomMap.value.get(roomId)?.membership).toBe("join");
  await open(ben, roomId);
  await ben.run(() => ben.timeline.loadOlder()); // as an empty conversation does
  server.controls.clearFaults();
  ben.client.noticeNetworkChange();
  await expect.poll(() => ben.shown().map(({ content }) => content)).toEqual(["hello"]);
});

it("a conversation of two stays encrypted when the other person makes the room public", async () => {
  const { anna, ben, roomId } = await pair();
  await ben.client.sendStateEvent(roomId, "m.room.join_rules", { join_rule: "public" });
  await until(() => getJoinRule(anna.client.getRoom(roomId)) === "public");
  const content = "between us";
  await write(anna, roomId, content);
  await open(ben, roomId);
  await sees(ben, [content]);
  const event = await ben.client.fetchRoomEvent(roomId, ben.shown().at(-1)!.id);
  expect(event).toMatchObject({ content: { msgtype: "m.encrypted" } });
});

it.each(["leaves", "is removed from", "is banned from"])(
  "a person who %s a group and joins it again gets all missed messages and removals, but sends no old messages",
  async (how) => {
    const { anna, ben, roomId, say } = await group();
    await say(1);
    await open(anna, roomId);
    await sees(anna, ["text 1"]);
    const { id } = anna.shown().at(-1)!;
    const likes = () => Object.keys(anna.shown().find((message) => message.id === id)?.reactions ?? {});
    const like = await ben.client.sendReaction(roomId, id, "👍");
    await until(() => likes().length);
    anna.kit.outbox.setOnline(false);
    await write(anna, roomId, "written before");

    if (how === "leaves") expect(await anna.run(() => leaveGroup(anna.state, roomId))).toBe(true);
    else await ben.client[how === "is banned from" ? "ban" : "kick"](roomId, anna.userId);
    await until(() => !anna.listed().length);
    await ben.client.redactEvent(roomId, like);
    await say(10);
    if (how === "is banned from") {
      await ben.client.unban(roomId, anna.userId);
      await until(() => anna.membershipOf(roomId) === "leave");
    }
    expect(await anna.run(() => joinRoomById(anna.state, roomId))).toEqual({ ok: true });
    await anna.run(() => loadRoomMessages(anna.state, roomId));
    await until(() => texts(anna).length === 12);
    expect(anna.shown().find(({ content }) => content === "written before")?.status).toBe("failed");
    await expect.poll(likes).toEqual([]);
  },
);

it("joining by a link reports a ban that the client didn't know", async () => {
  const anna = await signIn();
  server.controls.fail("/join/", 403, "M_BAD_STATE", 1);
  const result = await anna.run(() => joinRoomById(anna.state, "!garden:localhost"));
  expect(result).toMatchObject({ ok: false, reason: "banned" });
});

it("a public group can be joined while the disk is full", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({ preset: Preset.PublicChat });
  await anna.kit.eventWriter.ensureRoomExists(roomId); // its messages may be stored first
  const writing = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("no room on the disk", "QuotaExceededError");
  });
  expect(await anna.run(() => joinRoomById(anna.state, roomId))).toEqual({ ok: true });
  writing.mockRestore();
});
