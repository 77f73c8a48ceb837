import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { computed } from "vue";
import { afterAll, afterEach, expect, it, vi } from "vitest";

const { muteMember, setMemberPowerLevel } = await import("./roomMembers");
const { roomRights } = await import("./roomRights");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("the rights of a member depend on the power level", async () => {
  const [anna, ben, eva] = [await signIn(), await signIn(), await signIn()];
  const invite = [ben.userId, eva.userId];
  const { room_id: roomId } = await anna.client.createRoom({
    invite,
    power_level_content_override: { state_default: 50, events: {} },
  });
  const shown = (person: typeof anna) => computed(() => roomRights(person.state, roomId));
  const [annas, bens, evas] = [shown(anna), shown(ben), shown(eva)];
  expect(roomRights(eva.state, "!unknown").canWrite).toBe(true);
  for (const guest of [ben, eva]) {
    await until(() => guest.membershipOf(roomId) === "invite");
    await guest.client.joinRoom(roomId);
  }
  await until(() => bens.value.canInvite && evas.value.canInvite);
  expect(bens.value).toMatchObject({ canWrite: true, canPin: false, canRemoveMessages: false, canEditInfo: false });
  expect([bens.value.outranks(eva.address), bens.value.canEndForAll]).toEqual([false, false]);
  await until(() => annas.value.canEndForAll);

  expect(await anna.run(() => setMemberPowerLevel(anna.state, roomId, ben.address, 50))).toBe(true);
  await until(() => bens.value.canPin);
  expect(bens.value).toMatchObject({ canRemoveMessages: true, canEditInfo: true, canEndForAll: false });
  expect([eva, anna, ben].map(({ address }) => bens.value.canPromote(address))).toEqual([true, false, false]);
  expect(await ben.run(() => muteMember(ben.state, roomId, eva.address, true))).toBe(true);
  await until(() => evas.value.isMuted);
  expect(evas.value.canWrite).toBe(false);
});
