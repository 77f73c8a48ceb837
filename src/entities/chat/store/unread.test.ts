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

type Account = Awaited<ReturnType<typeof signIn>>;

/** A device of the account, with its own network and storage. */
interface Device {
  name: string;
  address: string;
  account: Account;
  isOffline: boolean;
  /** Responses to sync requests are held back until this resolves. */
  syncDelay: Promise<unknown>;
  storage: Map<string, string>;
  /** Resolves when the device has finished its steps so far. */
  steps: Promise<unknown>;
}

/** The device whose code is running. */
const current = new AsyncLocalStorage<Device>();

const { fetch } = globalThis;
vi.stubGlobal("fetch", async (...request: Parameters<typeof fetch>) => {
  const device = current.getStore();
  const throwIfOffline = () => {
    if (device?.isOffline) throw new TypeError("fetch failed");
  };
  throwIfOffline();
  const response = await fetch(...request);
  if (String(request[0]).includes("/sync?")) await device?.syncDelay;
  throwIfOffline();
  return response;
});

const sharedStorage = new Map<string, string>();
const currentStorage = () => current.getStore()?.storage ?? sharedStorage;
vi.stubGlobal("localStorage", {
  getItem: (key: string) => currentStorage().get(key) ?? null,
  setItem: (key: string, value: string) => void currentStorage().set(key, value),
  removeItem: (key: string) => void currentStorage().delete(key),
});

/** Opens the messenger on the device, also again after a restart. */
async function openMessenger(device: Device): Promise<void> {
  device.account = await current.run(device, () => signIn({ address: device.address, device: device.name }));
}

async function newDevice(address: string, name: string): Promise<Device> {
  const idle = Promise.resolve();
  const unopened = {
    name,
    address,
    isOffline: false,
    syncDelay: idle,
    storage: new Map<string, string>(),
    steps: idle,
  };
  const device = unopened as unknown as Device;
  await openMessenger(device);
  return device;
}

const runOn = <T>(device: Device, code: (account: Account) => T): T =>
  current.run(device, () => device.account.run(() => code(device.account)));

/** The tested room, with everything that decides how many messages are unread. */
interface Room {
  id: string;
  /** In the order of the server. */
  messages: { id: string; isOwn: boolean }[];
  /** The number of messages that were read on any device, from the oldest on. */
  readCount: number;
  isMuted: boolean;
  /** Resolves when all messages so far are sent: one after the other. */
  sending: Promise<unknown>;
}

/** Sends a message. If another person wrote it, the phone gets a push notification, unless the room is muted. */
function send(room: Room, sender: Account, phone: Device): Promise<unknown> {
  const isOwn = sender.address === phone.address;
  room.sending = room.sending.then(async () => {
    const id = await sender.client.sendText(room.id, `${room.messages.length + 1}`);
    room.messages.push({ id, isOwn });
    if (!isOwn && !room.isMuted) phone.steps = phone.steps.then(() => receivePush(room, phone, id));
    await sleep(3); // texts sent in the same millisecond have no order
  });
  return room.sending;
}

/** As `features/push` does for a notification. */
const receivePush = (room: Room, phone: Device, eventId: string) =>
  runOn(phone, async ({ state, kit }) => {
    if (state.activeRoomId.value || state.service.getRoom(room.id)?.findEventById(eventId)) return;
    if (await wasSkippedBySync(state, room.id, eventId)) return;
    if (await kit.rooms.optimisticUpdateFromPush(room.id, "New message", Date.now(), undefined, undefined, eventId))
      addPushedEvent(state, room.id, eventId);
  });

/** Opens the room, and reads the messages that the device has received. */
const readRoom = (room: Room, device: Device) =>
  runOn(device, async ({ state, timeline, address }) => {
    setActiveRoom(state, room.id);
    await loadRoomMessages(state, room.id);
    const newest = timeline.messages.findLast(({ senderId, type }) => senderId !== address && type === "text");
    if (newest) {
      const position = room.messages.findIndex(({ id }) => id === newest.id);
      room.readCount = Math.max(room.readCount, position + 1);
      advanceInboundWatermark(state, room.id, newest.timestamp);
    }
    await sleep(200);
    setActiveRoom(state, null);
  });

it.each(seeds)("both devices count the messages that were read on neither (seed %i)", async (seed) => {
  const random = randomFrom(seed);
  const address = newAddress();
  const [laptop, phone] = [await newDevice(address, "laptop"), await newDevice(address, "phone")];
  const devices = [laptop, phone];
  const ben = await signIn();
  const { room_id: id } = await laptop.account.client.createRoom({ name: "Garden", invite: [ben.userId] });
  await ben.client.joinRoom(id);
  const room: Room = { id, messages: [], readCount: 0, isMuted: false, sending: Promise.resolve() };

  const steps: Record<string, (device: Device) => unknown> = {
    "receives a message": () => send(room, ben, phone),
    "receives another message": () => send(room, ben, phone),
    "reads and replies": async (device) => {
      await readRoom(room, device);
      await send(room, device.account, phone);
    },
    "sends a delayed message": (device) => send(room, device.account, phone),
    reads: (device) => readRoom(room, device),
    "mutes or unmutes": (device) => {
      room.isMuted = !room.isMuted;
      return runOn(device, ({ state }) => setRoomMute(state, id, room.isMuted));
    },
    "has a slow sync": (device) => {
      device.syncDelay = sleep(500);
    },
    "is offline": async (device) => {
      device.isOffline = true;
      await sleep(300);
      device.isOffline = false;
    },
    restarts: async (device) => {
      await device.account.close();
      await openMessenger(device);
    },
  };
  const log: string[] = [];
  for (let i = 0; i < STEPS; i++) {
    const [name, step] = Object.entries(steps)[random(Object.keys(steps).length)];
    const device = devices[random(2)];
    device.steps = device.steps.then(() => {
      log.push(`${device.name} ${name}`);
      return step(device);
    });
    await sleep(random(100));
  }
  for (const device of devices) await device.steps;
  await phone.steps; // the last push notifications

  const newestId = room.messages.at(-1)?.id;
  for (const device of devices) {
    const isSynced = () => !!device.account.state.service.getRoom(id)?.findEventById(newestId!);
    // messages that the sync has left out are loaded with the history, once the sync has reached the newest one
    if (newestId) await expect.poll(isSynced).toBe(true);
    await runOn(device, ({ state }) => syncMutedRoomsFromMatrix(state));
    await runOn(device, ({ state }) => loadRoomMessages(state, id)); // as the room list does for rooms in view
  }
  const listedRooms = () =>
    devices.map(({ account }) => account.state.rooms.sortedRooms.value.find((listed) => listed.id === id));
  const unreadCount = room.messages.slice(room.readCount).filter(({ isOwn }) => !isOwn).length;
  const expected = { unreadCount, ...(newestId && { lastMessage: { content: `${room.messages.length}` } }) };
  await expect.poll(listedRooms, { message: log.join("\n") }).toMatchObject([expected, expected]);
  await endAll();
});
