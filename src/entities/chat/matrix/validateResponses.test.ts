/** A home server that forgets, contradicts itself and hands on what nobody could have sent. */
import { newCredentials, server, until } from "./testServer";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";

const { MatrixClientService } = await import("./clientService");
type Service = InstanceType<typeof MatrixClientService>;

const services: Service[] = [];
let anna: Service;
let ben: Service;
let roomId: string;
let bens: ReturnType<typeof newCredentials>;

async function connected(credentials = newCredentials()): Promise<Service> {
  const service = new MatrixClientService();
  services.push(service);
  service.setCredentials(credentials);
  await service.init();
  await until(() => service.isUpToDate());
  return service;
}

const membership = () => ben.getRoom(roomId)?.getMyMembership();
const texts = () =>
  ben
    .getRoom(roomId)!
    .getLiveTimeline()
    .getEvents()
    .flatMap((event) => event.getContent().body ?? []);

beforeEach(async () => {
  bens = newCredentials();
  [anna, ben] = [await connected(), await connected(bens)];
  ({ room_id: roomId } = await anna.createRoom({ name: "Garden", invite: [ben.getUserId()!] }));
  await ben.joinRoom(roomId);
  await until(() => membership() === "join" && ben.getRoom(roomId)!.getJoinedMemberCount() === 2);
});
afterEach(() => {
  for (const service of services.splice(0)) service.destroy();
  vi.restoreAllMocks();
});
afterAll(() => server.close());

/** Changes what Ben hears; a number is the status of a refusal. Gives the addresses that were asked. */
function distort(change: (answer: any, address: URL) => unknown): URL[] {
  const { fetch } = globalThis;
  const asked: URL[] = [];
  const token = ben.client!.getAccessToken();
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const response = await fetch(input, init);
    const address = new URL(String(input));
    if (!new Headers(init?.headers).get("authorization")?.endsWith(` ${token}`) || !response.ok) return response;
    asked.push(address);
    const answer = await response.json();
    const changed = change(answer, address) ?? answer;
    return typeof changed === "number"
      ? Response.json({ errcode: "M_UNKNOWN" }, { status: changed })
      : Response.json(changed);
  });
  return asked;
}

const isSince = ({ pathname, searchParams }: URL) => pathname.endsWith("/sync") && searchParams.has("since");

it.each([
  ["no longer knows", () => 400],
  ["was set back behind", () => ({ next_batch: "s1" })],
])(
  "hears all anew from a server that %s the place up to which it has listened, but not without end",
  async (_, refuse) => {
    const asked = distort((_answer, address) => (isSince(address) ? refuse() : undefined));
    await anna.sendText(roomId, "one"); // answers the request that waits already
    await anna.sendText(roomId, "two");
    await until(() => texts().includes("two"), 5000);
    await anna.sendText(roomId, "three");
    await until(() => asked.filter(isSince).length > 1, 5000);
    expect(asked.filter((address) => address.pathname.endsWith("/sync") && !isSince(address))).toHaveLength(1);
  },
);

it("knows at a start that the server was set back to before all that the device knows, and which rooms it has lost", async () => {
  await ben.client!.store.save(true);
  distort((answer, { pathname }) => {
    delete answer.rooms;
    if (pathname.endsWith("/joined_rooms")) return { joined_rooms: [] };
    return pathname.includes("/event/") ? 404 : undefined;
  });
  ben.destroy();
  ben = await connected(bens);
  await until(() => membership() === "leave", 5000);
});

it("leaves a room only when it is out of it", async () => {
  let lies = 1;
  const leave = { [roomId]: { timeline: { events: [] }, state: { events: [] } } };
  const membershipOf = { type: "m.room.member", state_key: ben.getUserId(), content: { membership: "leave" } };
  const told = { ...membershipOf, event_id: "$lie", sender: ben.getUserId(), origin_server_ts: Date.now() };
  leave[roomId].timeline.events.push(told as never);
  distort((answer, address) => (isSince(address) && lies-- > 0 ? { ...answer, rooms: { leave } } : undefined));
  await anna.sendText(roomId, "one"); // answers the request that waits already
  await until(() => texts().includes("one"), 5000);
  await anna.sendText(roomId, "lost with the lie");
  await until(() => lies < 1, 5000);
  await anna.sendText(roomId, "two");
  await until(() => texts().includes("two"), 5000);
  expect(membership()).toBe("join");
  await anna.kick(roomId, ben.getUserId()!);
  await until(() => membership() === "leave", 5000);
});

it("lets no malformed event in, and no name that fills a screen", async () => {
  const malformed = [
    { type: 5 },
    { event_id: {} },
    { content: "text" },
    { content: null },
    { origin_server_ts: "now" },
    { origin_server_ts: 1e300 },
    { sender: [] },
  ];
  const spoil = (events: any[] = []) => {
    const text = events.find(({ type }) => type === "m.room.message");
    if (text) events.unshift(null, ...malformed.map((fault, i) => ({ ...text, event_id: `$bad${i}`, ...fault })));
  };
  distort((answer) => {
    for (const events of [answer.chunk, answer.events_before, answer.rooms?.join?.[roomId]?.timeline.events])
      spoil(events);
  });
  await anna.sendStateEvent(roomId, "m.room.name", { name: "Garden ".repeat(8000) });
  await anna.sendText(roomId, "one");
  const last = await anna.sendText(roomId, "two");
  await until(() => texts().includes("two"));
  expect(texts()).toEqual(["one", "two"]);
  expect(ben.getRoom(roomId)!.name.length).toBeLessThan(200);
  const pages = [await ben.fetchHistory(roomId), await ben.fetchEventContext(roomId, last)];
  for (const { events } of pages) {
    expect(events.flatMap(({ content }) => content.body ?? []).sort()).toEqual(["one", "two"]);
    expect(Math.max(...events.map(({ content }) => String(content.name ?? "").length))).toBeLessThan(200);
  }
});
