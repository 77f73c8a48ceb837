import { server, until } from "#entities/chat/matrix/testServer";
import { AsyncLocalStorage } from "node:async_hooks";
import type * as Matrix from "#entities/chat/matrix/index";
import { afterAll, afterEach, expect, it, vi } from "vitest";

/** Each person's calls go through their own client, also when they run at the same time. */
const person = new AsyncLocalStorage<Matrix.MatrixClientService>();
vi.mock("#entities/chat/matrix/index", async (original) => ({
  ...(await original<typeof Matrix>()),
  getMatrixClientService: () => person.getStore(),
}));

const { MatrixClientService } = await import("#entities/chat/matrix/clientService");
const { hexEncodeName } = await import("#shared/lib/hexName");
const { directRoomAliasHash } = await import("#shared/lib/chatIdentifiers");
const { findOrCreateDirectRoom } = await import("./directRoom");

const services: Matrix.MatrixClientService[] = [];
let people = 0;

/** The first letters decide the alias of a room, the last ones who it is. */
async function signIn(start = `P${"abcdefghijkmnopqrst"[people]}`.padEnd(8, "x")) {
  const address = start.padEnd(33, "z") + "123456789ABCDEFGHJK"[people++];
  const service = new MatrixClientService();
  services.push(service);
  service.setCredentials({ username: hexEncodeName(address), password: address, address });
  await service.init();
  expect(service.error).toBe(false);
  await until(() => service.isChatsReady());
  const as = <T>(work: () => Promise<T>) => person.run(service, work);
  const knows = (roomId: string, membership: string) => () => service.getRoom(roomId)?.getMyMembership() === membership;
  return { address, service, as, knows, open: (other: string) => as(() => findOrCreateDirectRoom(other)) };
}

afterEach(() => {
  for (const service of services.splice(0)) service.destroy();
  server.controls.calm();
});
afterAll(() => server.close());

it("gives both sides one room, whoever comes first, and finds it again", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const [byAnna, again, byBen] = await Promise.all([
    anna.open(ben.address),
    anna.open(ben.address),
    ben.open(anna.address),
  ]);
  expect([again, byBen]).toEqual([byAnna, byAnna]);
  await until(anna.knows(byAnna!, "join"));
  await until(ben.knows(byAnna!, "join"));

  server.controls.fail("createRoom", 500, "M_UNKNOWN");
  expect(await anna.open(ben.address)).toBe(byAnna);
  expect(await ben.open(anna.address)).toBe(byAnna);
  expect(await anna.open(anna.address)).toBeNull();
});

it("accepts the invitation to the room that the other side made", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = await anna.open(ben.address);
  await until(ben.knows(roomId!, "invite"));
  expect(await ben.open(anna.address)).toBe(roomId);
});

it("keeps apart people whose addresses begin alike", async () => {
  const [anna, ben, bea] = [await signIn(), await signIn("PBeeeeee"), await signIn("PBeeeeee")];
  const hex = [anna, ben, bea].map(({ address }) => hexEncodeName(address));
  expect(directRoomAliasHash(hex[0], hex[1])).toBe(directRoomAliasHash(hex[0], hex[2]));
  const withBen = await anna.open(ben.address);
  const withBea = await anna.open(bea.address);
  expect(withBea).not.toBe(withBen);
  expect(await bea.open(anna.address)).toBe(withBea);
  expect(await ben.open(anna.address)).toBe(withBen);
});

it("does not take a room in which somebody else waits under the right name", async () => {
  const [anna, ben, eve] = [await signIn(), await signIn(), await signIn()];
  const alias = directRoomAliasHash(hexEncodeName(anna.address), hexEncodeName(ben.address))!;
  const trap = { room_alias_name: alias, name: `#${alias}`, invite: [anna.service.getUserId()!] };
  const { room_id: trapId } = await eve.service.createRoom(trap);
  await until(anna.knows(trapId, "invite"));
  const roomId = await anna.open(ben.address);
  expect(roomId).not.toBe(trapId);
  expect(await ben.open(anna.address)).toBe(roomId);
  expect(anna.service.getRoom(trapId)?.getMyMembership()).not.toBe("join");
});

it("makes a new room only when the old one is dead, not when the server fails", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await anna.open(ben.address))!;
  await ben.open(anna.address);
  await anna.service.leaveRoom(roomId);
  await until(anna.knows(roomId, "leave"));

  server.controls.fail("/join/", 429, "M_LIMIT_EXCEEDED");
  await expect(anna.open(ben.address)).rejects.toThrow();
  server.controls.calm();
  const next = await anna.open(ben.address);
  expect(next).not.toBe(roomId);
  await until(ben.knows(next!, "invite"));
  expect(await ben.open(anna.address)).toBe(next);
});
