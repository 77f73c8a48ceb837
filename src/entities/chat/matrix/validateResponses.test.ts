/** Faults in the responses of a home server: lost data, contradictions and malformed events. */
import { newCredentials, server, until } from "./testServer";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";

const { MatrixClientService } = await import("./clientService");
type Service = InstanceType<typeof MatrixClientService>;

const services: Service[] = [];
let anna: Service;
let ben: Service;
let roomId: string;
let bensCredentials: ReturnType<typeof newCredentials>;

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
  bensCredentials = newCredentials();
  [anna, ben] = [await connected(), await connected(bensCredentials)];
  ({ room_id: roomId } = await anna.createRoom({ name: "Garden", invite: [ben.getUserId()!] }));
  await ben.joinRoom(roomId);
  await until(() => membership() === "join" && ben.getRoom(roomId)!.getJoinedMemberCount() === 2);
});
afterEach(() => {
  for (const service of services.splice(0)) service.destroy();
  vi.restoreAllMocks();
});
afterAll(() => server.close());

/**
 * Replaces the responses to Ben by the result of `change`, where a number is an HTTP status. Returns the requested
 * URLs.
 */
function changeResponses(change: (body: any, url: URL) => unknown): URL[] {
  const { fetch } = globalThis;
  const requested: URL[] = [];
  const token = ben.client!.getAccessToken();
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const response = await fetch(input, init);
    const url = new URL(String(input));
    if (!new Headers(init?.headers).get("authorization")?.endsWith(` ${token}`) || !response.ok) return response;
    requested.push(url);
    const body = await response.json();
    const changed = change(body, url) ?? body;
    return typeof changed === "number"
      ? Response.json({ errcode: "M_UNKNOWN" }, { status: changed })
      : Response.json(changed);
  });
  return requested;
}

const isSince = ({ pathname, searchParams }: URL) => pathname.endsWith("/sync") && searchParams.has("since");

it.each([
  ["rejects the sync token", () => 400],
  ["was restored from a backup", () => ({ next_batch: "s1" })],
])("makes one full sync when the server %s", async (_, fail) => {
  const requested = changeResponses((_body, url) => (isSince(url) ? fail() : undefined));
  await anna.sendText(roomId, "one"); // ends the pending request
  await anna.sendText(roomId, "two");
  await until(() => texts().includes("two"), 5000);
  await anna.sendText(roomId, "three");
  await until(() => requested.filter(isSince).length > 1, 5000);
  expect(requested.filter((url) => url.pathname.endsWith("/sync") && !isSince(url))).toHaveLength(1);
});

it("notices at a start that the server was restored from a backup, and leaves the rooms that it has lost", async () => {
  await ben.client!.store.save(true);
  changeResponses((body, { pathname }) => {
    delete body.rooms;
    if (pathname.endsWith("/joined_rooms")) return { joined_rooms: [] };
    return pathname.includes("/event/") ? 404 : undefined;
  });
  ben.destroy();
  ben = await connected(bensCredentials);
  await until(() => membership() === "leave", 5000);
});

it("ignores a false report that it has left a room", async () => {
  let falseReports = 1;
  const ownId = ben.getUserId();
  const leaving = { type: "m.room.member", state_key: ownId, sender: ownId, content: { membership: "leave" } };
  const event = { ...leaving, event_id: "$false", origin_server_ts: Date.now() };
  const leave = { [roomId]: { timeline: { events: [event] }, state: { events: [] } } };
  changeResponses((body, url) => (isSince(url) && falseReports-- > 0 ? { ...body, rooms: { leave } } : undefined));
  await anna.sendText(roomId, "one"); // ends the pending request
  await until(() => texts().includes("one"), 5000);
  await anna.sendText(roomId, "lost with the false report");
  await until(() => falseReports < 1, 5000);
  await anna.sendText(roomId, "two");
  await until(() => texts().includes("two"), 5000);
  expect(membership()).toBe("join");
  await anna.kick(roomId, ben.getUserId()!);
  await until(() => membership() === "leave", 5000);
});

it("drops malformed events, and truncates long names", async () => {
  const malformed = [
    { type: 5 },
    { event_id: {} },
    { content: "text" },
    { content: null },
    { origin_server_ts: "now" },
    { origin_server_ts: 1e300 },
    { sender: [] },
  ];
  const addMalformed = (events: any[] = []) => {
    const text = events.find(({ type }) => type === "m.room.message");
    if (text) events.unshift(null, ...malformed.map((fault, i) => ({ ...text, event_id: `$bad${i}`, ...fault })));
  };
  changeResponses((body) => {
    for (const events of [body.chunk, body.events_before, body.rooms?.join?.[roomId]?.timeline.events])
      addMalformed(events);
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
