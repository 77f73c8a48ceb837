import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import type { NewGroup } from "./newGroup";

const { blockPerson, unblockPerson } = await import("./blockedPeople");
const { dropInvitations, inviteMember, retryRefusedInvitations } = await import("./groupInvitations");
const { loadRoomMessages } = await import("../conversation/loadHistory");
const { setActiveRoom } = await import("../conversation/openRoom");
const { createGroup } = await import("./newGroup");
const { removeRoom } = await import("./removeForEveryone");
const { setMemberPowerLevel } = await import("./roomMembers");
const { findOrCreateDirectRoom } = await import("#entities/chat/contacts/directRoom");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

type Person = Awaited<ReturnType<typeof signIn>>;
const signInAll = (count: number) => Promise.all(Array.from({ length: count }, () => signIn()));
const joinAll = (people: Person[], roomId: string) =>
  Promise.all(
    people.map(async (person) => {
      await until(() => person.membershipOf(roomId) === "invite");
      await person.client.joinRoom(roomId);
    }),
  );
const newGroup = (creator: Person, people: Person[], rest: Partial<NewGroup> = {}) =>
  creator.run(() =>
    createGroup(creator.state, {
      name: "Lake house",
      idempotencyKey: "1",
      people: people.map(({ address }) => address),
      ...rest,
    }),
  );

it("a new group can have more people than a server lets it invite at once, and all can read its first message", async () => {
  server.controls.settings.invitationsPerRoom = 1;
  const [anna, ben, eva, ida] = await signInAll(4);
  server.controls.fail("/invite", 403, "M_FORBIDDEN", 1);
  server.controls.delay("/invite", 500, 3);
  const roomId = await newGroup(anna, [ben, eva, ida]);
  expect(anna.state.activeRoomId.value).toBe(roomId);
  await until(() => anna.membershipOf(roomId) === "join");
  await anna.say(roomId, "Who is coming?"); // before the invitations are out
  const invitations = () => anna.state.members.groupInvitations.get(roomId);
  await until(() => invitations()?.waiting.length === 0);
  expect(invitations()?.refused).toEqual([ben.address]);
  await anna.run(() => retryRefusedInvitations(anna.state, roomId));
  await until(() => !invitations());
  await until(async () => !(await anna.kit.db.syncState.where("key").startsWith("invitations").count()));

  await joinAll([ben, eva, ida], roomId);
  for (const guest of [eva, ida]) {
    guest.run(() => (guest.state.activeRoomId.value = roomId));
    await until(() => guest.shown().some(({ content }) => content === "Who is coming?"));
    await guest.say(roomId, "Me"); // everybody may publish keys
  }
});

it("a person who was just invited again can read the next message, although the sync is late", async () => {
  const [anna, ben, eva] = await signInAll(3);
  const roomId = await newGroup(anna, [ben, eva]);
  await joinAll([ben, eva], roomId);
  const seen = (person: Person) => anna.client.getRoom(roomId)?.getMember(person.userId)?.membership;
  await until(() => seen(ben) === "join" && seen(eva) === "join");
  await anna.say(roomId, "Hello");
  server.controls.delay("/sync", 2000, Infinity);
  await eva.client.leaveRoom(roomId);
  await until(() => seen(eva) === "leave"); // the next sync is late
  await anna.run(() => inviteMember(anna.state, roomId, eva.address));
  await anna.say(roomId, "Welcome back");
  expect(seen(eva)).toBe("leave");
  server.controls.clearFaults();
  await joinAll([eva], roomId);
  eva.run(() => setActiveRoom(eva.state, roomId));
  await eva.run(() => loadRoomMessages(eva.state, roomId));
  await expect.poll(() => eva.shown().map(({ content }) => content)).toContain("Welcome back");
});

it("a rate limit for one person's invitation delays neither other invitations nor messages", async () => {
  const [anna, ben, eva] = await signInAll(3);
  const { fetch } = globalThis;
  const limited = vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const isForBen = String(input).endsWith("/invite") && String(init?.body).includes(ben.userId);
    const refusal = { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 300_000 };
    return isForBen ? Response.json(refusal, { status: 429 }) : fetch(input, init);
  });
  const roomId = await newGroup(anna, [ben, eva]);
  await until(() => eva.membershipOf(roomId) === "invite");
  await until(() => anna.state.members.groupInvitations.get(roomId)?.waiting.join() === ben.address);
  await anna.say(roomId, "Ben comes later");
  await joinAll([eva], roomId);
  eva.run(() => (eva.state.activeRoomId.value = roomId));
  await until(() => eva.shown().some(({ content }) => content === "Ben comes later"));

  await anna.run(() => dropInvitations(anna.state, roomId));
  expect(await anna.run(() => inviteMember(anna.state, roomId, ben.address))).toBe(true); // in the background
  expect(anna.state.members.groupInvitations.get(roomId)?.waiting).toEqual([ben.address]);
  limited.mockRestore();
});

it("invitations continue after the page was closed, even if the database is slow", async () => {
  const [anna, ben, eva] = await signInAll(3);
  server.controls.hang("/invite", 1);
  const roomId = await newGroup(anna, [ben, eva]);
  const { db } = anna.kit;
  let isBusy = true;
  void db.transaction("rw", db.syncState, async () => {
    while (isBusy) await db.syncState.count();
  });
  const again = await signIn({ address: anna.address });
  await until(() => !again.state.timers.isRunning("invitations"));
  isBusy = false;
  await until(() => ben.membershipOf(roomId) === "invite" && eva.membershipOf(roomId) === "invite");
  await until(() => !again.state.members.groupInvitations.size);
});

it("a group is not created twice when the server's response was lost", async () => {
  const [anna, ben] = await signInAll(2);
  await newGroup(anna, [], { name: "Garden", idempotencyKey: "another" });
  server.controls.dropAnswer("createRoom");
  await expect(newGroup(anna, [ben])).rejects.toThrow();
  const roomId = await newGroup(anna, [ben], { name: "Lake", isRetry: true });
  await until(() => ben.membershipOf(roomId) === "invite");
  await until(() => anna.listed().includes("Lake"));
  expect(anna.listed().sort()).toEqual(["Garden", "Lake"]);
  expect((await anna.client.client!.getJoinedRooms()).joined_rooms).toHaveLength(2);
});

it("two members promoted at once both stay administrators; a group is left only after all others are removed", async () => {
  const [anna, ben, eva] = await signInAll(3);
  const roomId = await newGroup(anna, [ben, eva]);
  await joinAll([ben, eva], roomId);
  const promote = ({ address }: Person) => anna.run(() => setMemberPowerLevel(anna.state, roomId, address, 50));
  expect(await Promise.all([ben, eva].map(promote))).toEqual([true, true]);
  const { users } = await anna.client.client!.getStateEvent(roomId, "m.room.power_levels", "");
  expect(users).toEqual({ [anna.userId]: 100, [ben.userId]: 50, [eva.userId]: 50 });

  await until(() => ben.state.rooms.storedRoomMap.value.has(roomId));
  expect(await ben.run(() => removeRoom(ben.state, roomId))).toBe(false);
  server.controls.fail("/kick", 403, "M_FORBIDDEN", 2);
  expect(await anna.run(() => removeRoom(anna.state, roomId))).toBe(false);
  expect([anna, ben, eva].map((person) => person.membershipOf(roomId))).toEqual(["join", "join", "join"]);
  server.controls.fail("/kick", 429, "M_LIMIT_EXCEEDED", 1);
  expect(await anna.run(() => removeRoom(anna.state, roomId))).toBe(true);
  await until(() => ben.membershipOf(roomId) === "leave" && eva.membershipOf(roomId) === "leave");
});

it("messages and invitations of a blocked person arrive on every device once they are unblocked", async () => {
  const [anna, ben, eva] = await signInAll(3);
  const phone = await signIn({ address: anna.address, device: " phone" });
  const open = (person: Person, other: Person) =>
    person.run(() => findOrCreateDirectRoom(person.client, other.address));
  const roomId = (await open(anna, ben))!;
  const groupId = await newGroup(eva, [anna, ben]);
  await joinAll([ben], roomId);
  await joinAll([anna, ben], groupId);
  await until(() => anna.state.rooms.storedRoomMap.value.has(roomId));
  expect(await anna.run(() => blockPerson(anna.state, ben.address, roomId))).toBe(true);
  await until(() => phone.client.isMatrixUserIgnored(ben.userId) && phone.state.members.ignoredUserIds.value.size);

  await until(() => ben.client.getRoom(roomId)?.getMember(anna.userId)?.membership === "leave");
  await ben.client.invite(roomId, anna.userId);
  await ben.say(groupId, "Where is Anna?");
  for (const text of ["Here", "And", "there", "and", "everywhere"]) await eva.say(groupId, text);
  const has =
    ({ kit }: Person, text: string) =>
    async () =>
      (await kit.messages.getMessages(groupId, 50)).some(({ content }) => content === text);
  for (const person of [anna, phone]) {
    await until(has(person, "everywhere"));
    expect(person.membershipOf(roomId)).not.toBe("invite");
    expect(await has(person, "Where is Anna?")()).toBe(false);
  }

  expect(await anna.run(() => unblockPerson(anna.state, ben.address))).toBe(true);
  expect(anna.membershipOf(roomId)).toBe("invite");
  for (const person of [anna, phone]) {
    await until(() => person.membershipOf(roomId) === "invite");
    await until(has(person, "Where is Anna?"));
  }
  expect(await open(anna, ben)).toBe(roomId);
});

it("blocking a person at their invitation also hides their other invitations, until they are unblocked", async () => {
  const [anna, ben, eva] = await signInAll(3);
  const roomId = (await ben.run(() => findOrCreateDirectRoom(ben.client, anna.address)))!;
  await newGroup(ben, [anna]);
  await newGroup(eva, [anna], { name: "Garden" });
  await until(() => anna.listed().length === 3);
  expect(await anna.run(() => blockPerson(anna.state, ben.address, roomId))).toBe(true);
  await until(() => anna.listed().join() === "Garden");
  await until(() => ben.client.getRoom(roomId)?.getMember(anna.userId)?.membership === "leave");
  await anna.run(() => unblockPerson(anna.state, ben.address));
  await until(() => anna.listed().sort().join() === "Garden,Lake house");
});

it("unblocking waits for the person's invitations, and succeeds even if they can't be fetched", async () => {
  const [anna, ben] = await signInAll(2);
  await anna.run(() => blockPerson(anna.state, ben.address, ""));
  const { promise, reject } = Promise.withResolvers<void>();
  const fetching = vi.spyOn(anna.client, "fetchInvitations").mockReturnValue(promise);
  const done = vi.fn();
  const unblock = () => anna.run(() => unblockPerson(anna.state, ben.address)).finally(done);
  const first = unblock();
  await until(() => fetching.mock.calls.length);
  const second = unblock();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(done).not.toHaveBeenCalled();
  reject(new Error("It took too long"));
  expect(await Promise.all([first, second])).toEqual([true, true]);
});

it("a person can be blocked, unblocked and blocked again before the next sync", async () => {
  const [anna, ben] = await signInAll(2);
  server.controls.hang("/sync", Infinity);
  for (const isIgnored of [true, false, true]) {
    await anna.client.setIgnored(ben.userId, isIgnored);
    expect(anna.client.isMatrixUserIgnored(ben.userId)).toBe(isIgnored);
  }
});
