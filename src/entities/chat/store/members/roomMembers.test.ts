import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { afterAll, afterEach, expect, it, vi } from "vitest";

const { acceptInvite, joinRoomById, peekRoom } = await import("./joiningRooms");
const { inviteMember } = await import("./groupInvitations");
const members = await import("./roomMembers");
const { roomRights } = await import("./roomRights");
const { setRoomPublic } = await import("../rooms/roomSettings");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("people can join, and be invited, removed and banned, as power levels allow", async () => {
  const [anna, ben, eva] = [await signIn(), await signIn(), await signIn()];
  const { room_id: roomId } = await anna.client.createRoom({ name: "Garden" });
  await until(() => anna.membershipOf(roomId) === "join");
  const as = <T>({ run }: typeof anna, work: () => T) => run(work);
  const join = (person: typeof anna) => as(person, () => joinRoomById(person.state, roomId));

  const peek = (person: typeof anna) => peekRoom(person.state, roomId);
  expect(await peek(ben)).toBeUndefined();
  expect(await join(ben)).toMatchObject({ ok: false, reason: "forbidden" });
  expect(await as(anna, () => inviteMember(anna.state, roomId, ben.address))).toBe(true);
  await until(() => ben.membershipOf(roomId) === "invite");
  expect(await as(ben, () => acceptInvite(ben.state, roomId))).toBe(true);
  expect(await as(anna, () => setRoomPublic(anna.state, roomId, true))).toBe(true);
  expect(await peek(eva)).toMatchObject({ name: "Garden", memberCount: 2, isEncrypted: false, isUnlisted: false });
  expect(await join(eva)).toEqual({ ok: true });
  expect(eva.state.activeRoomId.value).toBe(roomId);

  await until(() => ben.client.getRoom(roomId)?.getMember(eva.userId)?.membership === "join");
  expect(await as(ben, () => members.kickMember(ben.state, roomId, eva.address))).toBe(false);
  const promote = () => as(anna, () => members.setMemberPowerLevel(anna.state, roomId, ben.address, 50));
  server.controls.fail("/state/m.room.power_levels", 403, "M_FORBIDDEN", 1);
  expect(await promote()).toBe(false);
  expect(await promote()).toBe(true);
  await until(() => roomRights(ben.state, roomId).isAdministrator);
  expect(await as(ben, () => members.kickMember(ben.state, roomId, eva.address))).toBe(true);
  expect(await as(anna, () => members.banMember(anna.state, roomId, ben.address))).toBe(true);

  await until(() => ben.membershipOf(roomId) === "ban");
  expect(await join(ben)).toMatchObject({ ok: false, reason: "banned" });
  await until(() => as(anna, () => members.getBannedMembers(anna.state, roomId)).length === 1);
  expect(await as(anna, () => inviteMember(anna.state, roomId, ben.address))).toBe(false);
  expect(await as(anna, () => members.unbanMember(anna.state, roomId, ben.userId))).toBe(true);
  await until(() => ben.membershipOf(roomId) === "leave");
  expect(await join(ben)).toEqual({ ok: true });
});

it("reports that an invitation or a room id is not valid", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await anna.client.createRoom({ name: "Garden", invite: [ben.userId] });
  await until(() => ben.membershipOf(roomId) === "invite");
  server.controls.fail("/join/", 403, "M_FORBIDDEN", 1);
  expect(await ben.run(() => acceptInvite(ben.state, roomId))).toBe(false);
  expect(await ben.run(() => joinRoomById(ben.state, "garden"))).toMatchObject({ ok: false, reason: "invalid_id" });
});
