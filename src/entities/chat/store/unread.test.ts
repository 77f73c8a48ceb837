/**
 * Short random runs, each decided by a seed: one account reads, replies, mutes, restarts and goes offline on two devices,
 * and gets messages by push before a slow sync. At the end, both devices must show the right number of unread messages.
 *
 * `UNREAD=100 npx vitest run --project logic unread` makes 100 new runs; `UNREAD_SEED=17` repeats one that failed.
 */
import { server } from "#entities/chat/matrix/testServer";
import { endAll, newAddress, signIn } from "./testAccounts";
import { AsyncLocalStorage } from "node:async_hooks";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, expect, it, vi } from "vitest";
import { randomFrom } from "#shared/lib/testRandom";

const { loadRoomMessages } = await import("./conversation/loadHistory");
const { setActiveRoom } = await import("./conversation/openRoom");
const { advanceInboundWatermark } = await import("./reading/moveReadMarker");
const { setRoomMute, syncMutedRoomsFromMatrix } = await import("./rooms/pinnedAndMutedRooms");
const { addPushedEvent, wasSkippedBySync } = await import("./reading/recountUnread");

const { UNREAD, UNREAD_SEED } = process.env;
const newSeeds = Array.from({ length: Number(UNREAD ?? 0) }, () => 100 + Math.floor(Math.random() * 1e9));
const seeds = UNREAD_SEED ? [Number(UNREAD_SEED)] : UNREAD ? newSeeds : [1, 2, 3, 4];
const STEPS = 24;

vi.spyOn(console, "warn").mockImplementation(() => {});
afterAll(() => server.close());

/** Each device has its own network and storage. */
interface Device {
  name: string;
  account: Awaited<ReturnType<typeof signIn>>;
  isOffline: boolean;
  syncDelay: Promise<unknown>;
  records: Map<string, string>;
  /** Resolves when the device has finished its steps so far. */
  work: Promise<unknown>;
}
const current = new AsyncLocalStorage<Device>();
const { fetch } = globalThis;
vi.stubGlobal("fetch", async (...request: Parameters<typeof fetch>) => {
  const device = current.getStore();
  const refuse = () => {
    if (device?.isOffline) throw new TypeError("fetch failed");
  };
  refuse();
  const response = await fetch(...request);
  if (String(request[0]).includes("/sync?")) await device?.syncDelay;
  refuse();
  return response;
});
const ownRecords = new Map<string, string>();
const records = () => current.getStore()?.records ?? ownRecords;
vi.stubGlobal("localStorage", {
  getItem: (key: string) => records().get(key) ?? null,
  setItem: (key: string, value: string) => void records().set(key, value),
  removeItem: (key: string) => void records().delete(key),
});

it.each(seeds)("both devices count the messages that were read on neither (seed %i)", async (seed) => {
  const random = randomFrom(seed);
  const address = newAddress();
  const log: string[] = [];
  const start = async (device: Device) => {
    device.account = await current.run(device, () => signIn({ address, device: device.name }));
  };
  const devices = ["laptop", "phone"].map(
    (name) =>
      ({ name, isOffline: false, syncDelay: sleep(0), records: new Map(), work: sleep(0) }) as unknown as Device,
  );
  for (const device of devices) await start(device);
  type Account = Device["account"];
  const on = <T>(device: Device, work: (account: Account) => T): T =>
    current.run(device, () => device.account.run(() => work(device.account)));
  const [laptop, phone] = devices;
  const ben = await signIn();
  const { room_id: roomId } = await laptop.account.client.createRoom({ name: "Garden", invite: [ben.userId] });
  await ben.client.joinRoom(roomId);

  /** In the order of the server. */
  const sent: { id: string; isOwn: boolean }[] = [];
  let readUntil = 0;
  const read = (id: string) => (readUntil = Math.max(readUntil, sent.findIndex((one) => one.id === id) + 1));
  let isMuted = false;
  let sending: Promise<unknown> = Promise.resolve();
  const send = (account: Account, isOwn: boolean) =>
    (sending = sending.then(async () => {
      const id = await account.client.sendText(roomId, `${sent.length + 1}`);
      sent.push({ id, isOwn });
      if (!isOwn && !isMuted) phone.work = phone.work.then(() => push(id));
      await sleep(3);
    }));
  const push = (id: string) =>
    on(phone, async ({ state, kit }) => {
      if (state.activeRoomId.value || state.service.getRoom(roomId)?.findEventById(id)) return;
      if (await wasSkippedBySync(state, roomId, id)) return;
      if (await kit.rooms.optimisticUpdateFromPush(roomId, "New message", Date.now(), undefined, undefined, id))
        addPushedEvent(state, roomId, id);
    });

  const readAll = (device: Device) =>
    on(device, async ({ state, timeline }) => {
      setActiveRoom(state, roomId);
      await loadRoomMessages(state, roomId);
      const newest = timeline.messages.findLast(({ senderId, type }) => senderId === ben.address && type === "text");
      if (newest) read(newest.id);
      if (newest) advanceInboundWatermark(state, roomId, newest.timestamp);
      await sleep(200);
      setActiveRoom(state, null);
    });

  const steps: Record<string, (device: Device) => unknown> = {
    "receives a message": () => send(ben, false),
    "receives another message": () => send(ben, false),
    "reads and replies": async (device) => {
      await readAll(device);
      await send(device.account, true);
    },
    "sends a delayed message": (device) => send(device.account, true),
    reads: readAll,
    "mutes or unmutes": (device) => on(device, ({ state }) => setRoomMute(state, roomId, (isMuted = !isMuted))),
    "has a slow sync": (device) => void (device.syncDelay = sleep(500)),
    "is offline": async (device) => {
      device.isOffline = true;
      await sleep(300);
      device.isOffline = false;
    },
    restarts: async (device) => {
      await device.account.close();
      await start(device);
    },
  };
  for (let i = 0; i < STEPS; i++) {
    const [name, step] = Object.entries(steps)[random(Object.keys(steps).length)];
    const device = devices[random(2)];
    device.work = device.work.then(() => {
      log.push(`${device.name} ${name}`);
      return step(device);
    });
    await sleep(random(100));
  }
  for (const device of devices) await device.work;
  await phone.work; // the last pushes

  for (const device of devices) {
    const { id } = sent.at(-1) ?? {};
    // messages that the sync has left out are loaded with the history, once the sync has reached the newest one
    if (id) await expect.poll(() => !!device.account.state.service.getRoom(roomId)?.findEventById(id)).toBe(true);
    await on(device, ({ state }) => syncMutedRoomsFromMatrix(state));
    await on(device, ({ state }) => loadRoomMessages(state, roomId)); // as the room list does for rooms in view
  }
  const unread = sent.filter(({ isOwn }, i) => i >= readUntil && !isOwn).length;
  const shown = () =>
    devices.map(({ account: { state } }) => {
      const room = state.rooms.sortedRooms.value.find(({ id }) => id === roomId);
      return [room?.unreadCount, sent.length ? room?.lastMessage?.content : "0"];
    });
  const expected = [unread, `${sent.length}`];
  await expect.poll(shown, { message: log.join("\n") }).toEqual([expected, expected]);
  await endAll();
});
