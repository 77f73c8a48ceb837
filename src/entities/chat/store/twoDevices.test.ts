import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, newAddress, signIn } from "./testAccounts";
import { afterAll, afterEach, expect, it, vi } from "vitest";

const { getDisplayName } = await import("./displayNames");
const { setContactAlias } = await import("./contactAliases");
const { clearHistory } = await import("./clearedHistory");
const { roomOf } = await import("./roomRecords");
const { setRoomMute, syncMutedRoomsFromMatrix } = await import("./pinnedAndMutedRooms");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

async function twoDevices() {
  const address = newAddress();
  return [await signIn({ address }), await signIn({ address, device: "-phone" })];
}

it("agrees about the user's own names for contacts, also about those given and taken offline", async () => {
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
});

it("clears a history everywhere up to the newest message, whatever the device's clock says", async () => {
  const [laptop, phone] = await twoDevices();
  const ben = await signIn();
  const { room_id: roomId } = await laptop.client.createRoom({ name: "Garden", invite: [ben.userId] });
  await ben.client.joinRoom(roomId);
  await ben.client.sendText(roomId, "old");
  const lastWords = (device: typeof phone) => roomOf(device.state, roomId)?.lastMessage?.content;
  await until(() => lastWords(laptop) === "old" && lastWords(phone) === "old");

  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 3_600_000);
  await laptop.run(() => clearHistory(laptop.state, roomId));
  vi.mocked(Date.now).mockRestore();
  await until(() => !lastWords(laptop) && !lastWords(phone));
  await ben.client.sendText(roomId, "new");
  await until(() => lastWords(laptop) === "new" && lastWords(phone) === "new");
});

it("takes over rooms muted on the other device", async () => {
  const [laptop, phone] = await twoDevices();
  const { room_id: roomId } = await laptop.client.createRoom({ name: "Garden" });
  await laptop.run(() => setRoomMute(laptop.state, roomId, true));
  await phone.run(() => syncMutedRoomsFromMatrix(phone.state));
  expect([...phone.state.mutedRoomIds.value]).toEqual([roomId]);
});
