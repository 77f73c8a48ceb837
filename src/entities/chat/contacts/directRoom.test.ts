import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, newAddress, signIn } from "#entities/chat/store/testAccounts";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { computed } from "vue";

const { hexEncodeName } = await import("#entities/platform/hexName");
const { directRoomAliasHash } = await import("#entities/chat/directRoomAlias");
const { reinvitePeer } = await import("#entities/chat/store/members/peerWhoLeft");
const { roomRights } = await import("#entities/chat/store/members/roomRights");
const { shownRoom } = await import("#entities/chat/store/rooms/roomMirror");
const { findOrCreateDirectRoom } = await import("./directRoom");

type Person = Awaited<ReturnType<typeof signIn>>;
const find = (person: Person, other: Person) => person.run(() => findOrCreateDirectRoom(person.client, other.address));
const hasMembership = (person: Person, roomId: string | null, membership: string) => () =>
  person.membershipOf(roomId!) === membership;

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("creates one room when both people open the conversation at once, and finds it again", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const [byAnna, again, byBen] = await Promise.all([find(anna, ben), find(anna, ben), find(ben, anna)]);
  expect([again, byBen]).toEqual([byAnna, byAnna]);
  await until(hasMembership(anna, byAnna, "join"));
  await until(hasMembership(ben, byAnna, "join"));
  const ranks = [anna, ben].map(({ userId }) => anna.client.getRoom(byAnna!)!.getMember(userId)!.powerLevel);
  expect(ranks).toEqual([100, 100]);

  server.controls.fail("createRoom", 500, "M_UNKNOWN");
  expect(await find(anna, ben)).toBe(byAnna);
  expect(await find(ben, anna)).toBe(byAnna);
  expect(await find(anna, anna)).toBeNull();
});

it("accepts the invitation to the room that the other person has created", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = await find(anna, ben);
  await until(hasMembership(ben, roomId, "invite"));
  expect(await find(ben, anna)).toBe(roomId);
});

it("creates different rooms for people whose addresses begin with the same letters", async () => {
  const [anna, ben, bea] = [
    await signIn(),
    await signIn({ address: newAddress("PBeeeeee") }),
    await signIn({ address: newAddress("PBeeeeee") }),
  ];
  const hex = [anna, ben, bea].map(({ address }) => hexEncodeName(address));
  expect(directRoomAliasHash(hex[0], hex[1])).toBe(directRoomAliasHash(hex[0], hex[2]));
  const withBen = await find(anna, ben);
  const withBea = await find(anna, bea);
  expect(withBea).not.toBe(withBen);
  expect(await find(bea, anna)).toBe(withBea);
  expect(await find(ben, anna)).toBe(withBen);
});

it("ignores a stranger's room that has the expected alias and name", async () => {
  const [anna, ben, eve] = [await signIn(), await signIn(), await signIn()];
  const alias = directRoomAliasHash(hexEncodeName(anna.address), hexEncodeName(ben.address))!;
  const trap = { room_alias_name: alias, name: `#${alias}`, invite: [anna.userId] };
  const { room_id: trapId } = await eve.client.createRoom(trap);
  await until(hasMembership(anna, trapId, "invite"));
  const roomId = await find(anna, ben);
  expect(roomId).not.toBe(trapId);
  expect(await find(ben, anna)).toBe(roomId);
  expect(anna.membershipOf(trapId)).not.toBe("join");
});

it("joins no room of a stranger who has taken all aliases of two people, and creates one without an alias", async () => {
  const [anna, ben, eve] = [await signIn(), await signIn(), await signIn()];
  const hex = [anna, ben].map(({ address }) => hexEncodeName(address));
  const traps: string[] = [];
  for (const version of [undefined, 2, 3, 4]) {
    const trap = { room_alias_name: directRoomAliasHash(hex[0], hex[1], version)!, preset: "public_chat" as never };
    traps.push((await eve.client.createRoom(trap)).room_id);
  }
  const roomId = (await find(anna, ben))!;
  expect(traps).not.toContain(roomId);
  await until(hasMembership(ben, roomId, "invite"));
  expect(await find(ben, anna)).toBe(roomId);
  for (const trap of traps) expect((await eve.client.client!.members(trap)).chunk).toHaveLength(1);
});

it("creates a new room only if the old one is inaccessible, not if a request fails", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await find(anna, ben))!;
  await find(ben, anna);
  await anna.client.leaveRoom(roomId);
  await until(hasMembership(anna, roomId, "leave"));

  server.controls.fail("/directory/room/", 429, "M_LIMIT_EXCEEDED");
  await expect(find(anna, ben)).rejects.toThrow();
  server.controls.clearFaults();
  const next = await find(anna, ben);
  expect(next).not.toBe(roomId);
  await until(hasMembership(ben, next, "invite"));
  expect(await find(ben, anna)).toBe(next);
});

it.each<[string, (anna: Person, roomId: string) => Promise<unknown>]>([
  ["before a message is sent", (anna, roomId) => anna.run(() => reinvitePeer(anna.state, roomId))],
  ["after a message that was sent before the client knew", (anna, roomId) => anna.client.sendText(roomId, "Hello?")],
])("invites the other person again who has left, %s", async (_when, write) => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await find(anna, ben))!;
  await find(ben, anna);
  await ben.client.leaveRoom(roomId);
  await ben.client.forgetRoom(roomId);
  await until(() => anna.client.getRoom(roomId)?.getMember(ben.userId)?.membership === "leave");
  server.controls.fail("/invite", 502, "M_UNKNOWN", 1);
  await expect(anna.run(() => reinvitePeer(anna.state, roomId))).rejects.toThrow();
  await write(anna, roomId);
  await until(hasMembership(ben, roomId, "invite"));
  expect(await find(ben, anna)).toBe(roomId);
});

it("doesn't invite a person back into the old room after they have created a new one", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await find(anna, ben))!;
  await find(ben, anna);
  await until(() => anna.client.getRoom(roomId)?.getMember(ben.userId)?.membership === "join");
  const mayWrite = computed(() => roomRights(anna.state, roomId).canWrite);
  expect(mayWrite.value).toBe(true);
  await ben.client.leaveRoom(roomId);
  await ben.client.forgetRoom(roomId);
  const next = await find(ben, anna);
  expect(next).not.toBe(roomId);
  await until(hasMembership(anna, next, "invite"));
  await expect(anna.run(() => reinvitePeer(anna.state, roomId))).rejects.toThrow();
  expect(anna.client.getRoom(roomId)?.getMember(ben.userId)?.membership).toBe("leave");
  await until(() => !mayWrite.value);

  expect(await find(anna, ben)).toBe(next);
  await until(() => roomRights(anna.state, next!).canWrite);
  expect(mayWrite.value).toBe(false);

  // after the person has left the new room as well, an unanswered invitation to the old one doesn't count as a newer chat
  await ben.client.leaveRoom(next!);
  await anna.client.invite(roomId, ben.userId);
  const invited = () => shownRoom(anna.state, roomId)?.invitedMembers?.length;
  await until(() => invited() && anna.client.getRoom(next!)?.getMember(ben.userId)?.membership === "leave");
  expect(roomRights(anna.state, next!).canWrite).toBe(true);
});

it("restores a conversation that the server has wrongly reported as left, and creates no second one", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await find(anna, ben))!;
  await ben.client.joinRoom(roomId);
  await anna.say(roomId, "hello");
  const isListed = ({ state } = anna) => shownRoom(state, roomId)?.lastMessage?.content === "hello";
  await until(() => isListed());
  const receiveFalseLeave = async () => {
    const { store } = anna.client.client!;
    await store.setSyncData({ next_batch: store.getSyncToken()!, rooms: { leave: { [roomId]: {} } } } as never);
    await store.save(true);
    anna.client.getRoom(roomId)!.updateMyMembership("leave");
    await until(() => !isListed());
  };
  await receiveFalseLeave();
  expect(await find(anna, ben)).toBe(roomId);
  await until(() => isListed());
  await receiveFalseLeave();
  await anna.close();
  const later = await signIn({ address: anna.address });
  await until(() => isListed(later));
});
