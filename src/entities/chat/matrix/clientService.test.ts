import { newCredentials, server, storedRooms, until } from "./testServer";
import type { MatrixEvent } from "matrix-js-sdk";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import type { MatrixCredentials } from "#entities/chat/types";
import type { MatrixEventHandlers } from "./types";

const code = vi.hoisted(() => ({ loaded: Promise.resolve() }));
vi.mock("./loadLibrary", async (original) => {
  const { loadLibrary } = await original<typeof import("./loadLibrary")>();
  return { loadLibrary: vi.fn(() => code.loaded.then(loadLibrary)) };
});
const { loadLibrary } = await import("./loadLibrary");
const { MatrixClientService } = await import("./clientService");
const { Dexie } = await import("dexie");
const { accessTokenName, learnServerName, matrixId } = await import("#entities/chat/identifiers");
const { vault } = await import("#shared/lib/storage/vault");
type Service = InstanceType<typeof MatrixClientService>;

const services: Service[] = [];

/** Signs in, whether that succeeds or not. */
async function connect(credentials: MatrixCredentials, handlers: Partial<MatrixEventHandlers> = {}): Promise<Service> {
  const service = new MatrixClientService();
  services.push(service);
  service.setCredentials(credentials);
  service.setHandlers(handlers);
  await service.init();
  return service;
}

/** Signs in, and waits until the rooms are loaded. */
async function connectAndSync(
  credentials = newCredentials(),
  handlers?: Partial<MatrixEventHandlers>,
): Promise<Service> {
  const service = await connect(credentials, handlers);
  expect(service.error).toBe(false);
  await until(() => service.isChatsReady());
  return service;
}

afterEach(() => {
  for (const service of services.splice(0)) service.destroy();
  server.controls.clearFaults();
  vi.useRealTimers();
  vi.restoreAllMocks();
});
afterAll(() => server.close());

it("registers a new account, knows its own user id, and keeps the device id for the next log-in", async () => {
  const credentials = newCredentials();
  const first = await connectAndSync(credentials);
  expect(first.isMe(first.matrixId(credentials.username))).toBe(true);
  expect(first.isMe(`@${credentials.username}:other.server`)).toBe(false);
  const deviceId = first.client!.getDeviceId();
  first.destroy();
  await vault.remove(accessTokenName(credentials.address));
  expect((await connectAndSync(credentials)).client!.getDeviceId()).toBe(deviceId);
});

it("starts a new sign-in at once, even if the last one never gets a response", async () => {
  const service = new MatrixClientService();
  services.push(service);
  service.setCredentials(newCredentials());
  vi.useFakeTimers({ toFake: ["setTimeout"] }); // no request reaches its time limit
  const { fetch } = globalThis;
  const unanswered = Promise.withResolvers<void>();
  const request = vi.spyOn(globalThis, "fetch").mockImplementation((input, init) => {
    if (!String(input).includes("/register")) return fetch(input, init);
    request.mockImplementation(fetch);
    unanswered.resolve();
    return new Promise((_, reject) => init!.signal!.addEventListener("abort", reject));
  });
  const first = service.init();
  await unanswered.promise;
  await service.init();
  await first;
  expect(service.isReady()).toBe(true);
});

/** Refuses requests with a rate limit while `isLimited` returns true. Returns the requests. */
function limitRate(isLimited: (request: string, nth: number) => boolean, retry_after_ms = 10): string[] {
  const { fetch } = globalThis;
  const requests: string[] = [];
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const request = /\/(login|register|available)\b(?!\/)/.exec(String(input))?.[1];
    if (!request) return fetch(input, init);
    requests.push(request);
    return isLimited(request, requests.filter((other) => other === request).length)
      ? Response.json({ errcode: "M_LIMIT_EXCEEDED", retry_after_ms }, { status: 429 })
      : fetch(input, init);
  });
  return requests;
}

it("registers a new user without a log-in, however often the rate limit refuses", async () => {
  const requests = limitRate((_, nth) => nth <= 4);
  await connectAndSync();
  expect(requests).toEqual([...Array(5).fill("available"), ...Array(5).fill("register")]);
});

it("retries a rate-limited log-in until it succeeds or the service is destroyed", async () => {
  const credentials = newCredentials();
  (await connectAndSync(credentials)).destroy();
  await vault.remove(accessTokenName(credentials.address));
  const requests = limitRate((_, nth) => nth <= 3);
  await connectAndSync(credentials);
  expect(requests).not.toContain("register");

  vi.restoreAllMocks();
  const refusedRequests = limitRate(() => true);
  const connecting = connect(newCredentials());
  await until(() => refusedRequests.length > 20);
  services.at(-1)!.destroy();
  await connecting;
});

it("reports when a long rate limit ends, and that registration is closed", async () => {
  limitRate(() => true, 240_000);
  const { refusal } = await connect(newCredentials());
  expect(refusal!.until! - Date.now()).toBeGreaterThan(200_000);
  vi.restoreAllMocks();
  server.controls.fail("/register", 403, "M_FORBIDDEN");
  expect(await connect(newCredentials())).toMatchObject({ refusal: { until: undefined } });
});

it("learns the server's name from the user id at sign-in, and stores it", async () => {
  const { fetch } = globalThis;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const response = await fetch(input, init);
    if (!String(input).endsWith("/register")) return response;
    return Response.json({ ...(await response.json()), user_id: "@5a:elsewhere.example" });
  });
  const idBefore = matrixId("5a");
  await connect(newCredentials());
  expect(matrixId("5a")).toBe("@5a:elsewhere.example");
  vi.resetModules();
  const { matrixId: afterReload } = await import("#entities/chat/identifiers");
  expect(afterReload("5a")).toBe("@5a:elsewhere.example");
  learnServerName(idBefore); // for the other tests
});

it("is ready with its stored session before the server has confirmed it", async () => {
  const credentials = newCredentials();
  (await connectAndSync(credentials)).destroy();
  server.controls.delay("/whoami", 1000);
  const wasReady: boolean[] = [];
  await connect(credentials, { onSync: () => void wasReady.push(services.at(-1)!.isReady()) });
  expect(wasReady).toContain(true);
});

it("reports why a sign-in failed", async () => {
  const credentials = newCredentials();
  (await connectAndSync(credentials)).destroy();
  await vault.remove(accessTokenName(credentials.address));
  const wrong = await connect({ ...credentials, password: "wrong" });
  expect(wrong.isReady()).toBe(false);
  expect(wrong.error).toContain("Signup error, username is not available: ");

  server.controls.deactivate(wrong.matrixId(credentials.username));
  const deactivated = await connect(credentials);
  expect(deactivated.error).toBe("M_USER_DEACTIVATED");
});

it("reports an error when the account is deactivated while it is in use", async () => {
  const states: string[] = [];
  const credentials = newCredentials();
  const service = await connectAndSync(credentials, { onSync: (state) => void states.push(state) });
  server.controls.deactivate(service.matrixId(credentials.username));
  await until(() => service.error);
  expect(states.at(-1)).toBe("ERROR");
});

it("emits each new event once, with the sender's transaction id", async () => {
  const emitted: MatrixEvent[] = [];
  const service = await connectAndSync(newCredentials(), { onTimeline: (event) => void emitted.push(event) });
  const { room_id: roomId } = await service.createRoom({ name: "notes" });
  await until(() => service.getRoom(roomId));
  const texts = () => emitted.filter((event) => event.getType() === "m.room.message");

  const eventId = await service.sendText(roomId, "one", "txn-1");
  expect(await service.sendText(roomId, "one", "txn-1")).toBe(eventId);
  await service.sendText(roomId, "two");
  await until(() => texts().length >= 2);
  expect(texts().map((event) => event.getContent().body)).toEqual(["one", "two"]);
  expect(texts()[0].getId()).toBe(eventId);
  expect(texts()[0].getUnsigned().transaction_id).toBe("txn-1");

  // older events are fetched without being emitted
  const { events } = await service.fetchEventContext(roomId, eventId);
  expect(events.flatMap(({ content }) => content.body ?? [])).toEqual(["one", "two"]);
  expect(texts()).toHaveLength(2);
});

it("erases redacted texts from the stored rooms", async () => {
  const credentials = newCredentials();
  const stored = async () => {
    const text = await storedRooms(credentials.username);
    return ["one", "two", "three"].filter((word) => text.includes(`"body":"${word}"`));
  };
  const first = await connectAndSync(credentials);
  const { room_id: roomId } = await first.createRoom({ name: "notes" });
  const one = await first.sendText(roomId, "one");
  const two = await first.sendText(roomId, "two");
  await first.sendText(roomId, "three");
  await until(() => first.getRoom(roomId)?.getLiveTimeline().getEvents().length);
  first.destroy();
  const second = await connectAndSync(credentials);
  await expect.poll(stored).toEqual(["one", "two", "three"]);
  await second.redactEvent(roomId, one);
  await expect.poll(stored).toEqual(["two", "three"]);
  second.destroy();
  const third = await connectAndSync(credentials);
  await third.redactEvent(roomId, two);
  await expect.poll(stored).toEqual(["three"]);
});

it("truncates long texts in the state of invitations and groups", async () => {
  const credentials = newCredentials();
  const [owner, guest] = [await connectAndSync(), await connectAndSync(credentials)];
  const long = "Win a prize! ".repeat(2000);
  const invite = [guest.client!.getUserId()!];
  const { room_id: roomId } = await owner.createRoom({ name: "Prizes", topic: long, invite });
  const topicAt = ({ client }: Service) =>
    client!.getRoom(roomId)?.currentState.getStateEvents("m.room.topic", "")?.getContent().topic;
  for (const service of [owner, guest]) {
    await until(() => topicAt(service));
    expect(topicAt(service)).toBe(long.slice(0, 1000));
  }
  await guest.client!.store.save(true);
  expect((await storedRooms(credentials.username)).length).toBeLessThan(10_000);
});

it("stays a member of a joined room when the server sends the older invitation later", async () => {
  const [anna, ben] = [await connectAndSync(), await connectAndSync()];
  const ownId = ben.getUserId()!;
  const { room_id: roomId } = await anna.createRoom({ invite: [ownId] });
  await until(() => ben.getRoom(roomId)?.getMyMembership() === "invite");
  await ben.joinRoom(roomId);
  await until(() => ben.getRoom(roomId)?.getMyMembership() === "join");

  const { fetch } = globalThis;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const response = await fetch(input, init);
    if (!String(input).includes("/sync")) return response;
    const answer = await response.json();
    const room = answer.rooms?.join?.[roomId];
    const invitation = { type: "m.room.member", state_key: ownId, content: { membership: "invite" } };
    if (room) {
      delete room["org.matrix.msc4222.state_after"]; // few servers have it
      room.state = { events: [{ ...invitation, event_id: "$former", sender: anna.getUserId() }] };
    }
    return Response.json(answer);
  });
  await anna.sendText(roomId, "one"); // ends the request that is already pending
  await anna.sendText(roomId, "two");
  const last = () => ben.getRoom(roomId)?.getLiveTimeline().getEvents().at(-1)?.getContent().body;
  await until(() => last() === "two");
  expect(ben.getRoom(roomId)?.getMyMembership()).toBe("join");
});

it("is still invited at the next start after it was kicked and invited again while offline", async () => {
  const [anna, credentials] = [await connectAndSync(), newCredentials()];
  let ben = await connectAndSync(credentials);
  const ownId = ben.getUserId()!;
  const membership = () => ben.getRoom(roomId)?.getMyMembership();
  const startAgain = async (whileAway?: () => Promise<unknown>) => {
    await ben.client!.store.save(true);
    ben.destroy();
    await whileAway?.();
    ben = await connectAndSync(credentials);
  };
  const { room_id: roomId } = await anna.createRoom({ invite: [ownId] });
  await ben.joinRoom(roomId);
  await until(() => membership() === "join");
  await startAgain(async () => {
    await anna.client!.kick(roomId, ownId);
    await anna.client!.invite(roomId, ownId);
  });
  await until(() => membership() === "invite");
  await startAgain();
  expect(membership()).toBe("invite");
  await ben.leaveRoom(roomId);
  await until(() => membership() === "leave");
  await startAgain();
  expect(membership()).toBeUndefined();
});

it("processes many rooms in batches, the latest first, and yields in between", async () => {
  const credentials = newCredentials();
  const first = await connectAndSync(credentials);
  const names = Array.from({ length: 25 }, (_, i) => `room ${i}`);
  const rooms: string[] = [];
  for (const name of names) rooms.push((await first.createRoom({ name })).room_id);
  await first.sendText(rooms[3], "news");
  await until(() => first.getRoom(rooms[3])?.getLiveTimeline().getEvents().at(-1)?.getContent().body);
  await first.client!.store.save(true);
  first.destroy();

  const processed: string[] = [];
  let firstBatchSize = 0;
  const onRoomRules = (roomId: string) => {
    if (!processed.length) setTimeout(() => (firstBatchSize = processed.length));
    if (!processed.includes(roomId)) processed.push(roomId);
  };
  const second = await connectAndSync(credentials, { onRoomRules });
  expect(processed[0]).toBe(rooms[3]);
  expect(firstBatchSize).toBeLessThan(25);
  expect(second.getRooms()).toHaveLength(25);
});

it("receives typing notices in a room that it was invited to, and their end when the other account is left", async () => {
  const onTyping = vi.fn();
  const [anna, ben] = [await connectAndSync(), await connectAndSync(newCredentials(), { onTyping })];
  const annasId = anna.getUserId()!;
  const { room_id: roomId } = await anna.createRoom({ invite: [ben.getUserId()!] });
  await until(() => ben.getRoom(roomId));
  await ben.joinRoom(roomId);
  await until(() => ben.getRoom(roomId)?.getMyMembership() === "join");
  await anna.setTyping(roomId, true);
  const isTyping = () => ben.getRoom(roomId)!.getMember(annasId)!.typing;
  await until(() => onTyping.mock.calls.length && isTyping());
  anna.destroy();
  await anna.setTyping(roomId, false);
  await until(() => !isTyping());
});

it("receives the end of typing after a gap in the timeline", async () => {
  const onTyping = vi.fn();
  const [anna, ben] = [await connectAndSync(), await connectAndSync(newCredentials(), { onTyping })];
  const { room_id: roomId } = await anna.createRoom({ invite: [ben.getUserId()!] });
  await until(() => ben.getRoom(roomId));
  await ben.joinRoom(roomId);
  await until(() => ben.getRoom(roomId)?.getMyMembership() === "join");
  await anna.setTyping(roomId, true);
  await until(() => onTyping.mock.lastCall?.[1].typing);
  ben.getRoom(roomId)!.resetLiveTimeline("before", "after"); // what a sync with a gap does
  await anna.setTyping(roomId, false);
  await until(() => !onTyping.mock.lastCall![1].typing);
});

it("rounds fractions, and rejects a text that is too long for an event", async () => {
  const service = await connectAndSync();
  const { room_id: roomId } = await service.createRoom({});
  const recording = { msgtype: "m.audio", body: "Audio", info: { duration: 1234.5, waveform: [0.25, 900] } };
  expect(await service.sendEncryptedText(roomId, recording)).toMatch(/^\$/);
  await expect(service.sendText(roomId, "я".repeat(40_000))).rejects.toThrow("too long");
});

it("creates rooms on an older home server, and mutes them for earlier versions, too", async () => {
  const service = await connectAndSync();
  server.controls.fail("/createRoom", 400, "M_UNSUPPORTED_ROOM_VERSION", 1);
  const { room_id: roomId } = await service.createRoom({});
  await service.setRoomMuted(roomId, true);
  const { global } = await service.client!.getPushRules();
  expect(global.room).toMatchObject([{ rule_id: roomId, actions: ["dont_notify"] }]);
});

it("starts to sync as soon as a server has answered the probe, while other requests are still pending", async () => {
  const credentials = newCredentials();
  const before = await connectAndSync(credentials);
  const { room_id: roomId } = await before.createRoom({ name: "notes" });
  before.destroy();
  server.controls.hang(/^(?!GET .*\/(versions|sync)$)/, 1000);
  const seen = vi.fn();
  void connect(credentials, { onSync: seen });
  const service = services.at(-1)!;
  await until(() => service.isUpToDate() && service.getRoom(roomId));
  expect(service.isReady()).toBe(true);
});

it("keeps its token when the check of it is rate-limited", async () => {
  const credentials = newCredentials();
  const first = await connectAndSync(credentials);
  const token = first.client!.getAccessToken();
  server.controls.fail("/account/whoami", 429, "M_LIMIT_EXCEEDED", 1);
  expect((await connectAndSync(credentials)).client!.getAccessToken()).toBe(token);
});

it("retries a rate-limited request to create a group, but not one to send a message", async () => {
  const service = await connectAndSync();
  const { fetch } = globalThis;
  const refused = new Set<string>();
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const request = /createRoom|\/send\//.exec(String(input))?.[0];
    if (!request || refused.has(request)) return fetch(input, init);
    refused.add(request);
    return Response.json({ errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 50 }, { status: 429 });
  });
  const { room_id: roomId } = await service.createRoom({ name: "choir" });
  await expect(service.sendText(roomId, "one", "txn-1")).rejects.toThrow();
  expect(refused.size).toBe(2);
});

it("doesn't send a message twice when the server has forgotten its transaction id", async () => {
  const credentials = newCredentials();
  const service = await connectAndSync(credentials);
  const { room_id: roomId } = await service.createRoom({ name: "notes" });
  const eventId = await service.sendText(roomId, "one", "txn-1");
  service.destroy();
  server.controls.forgetTransactions();
  const again = await connect(credentials);
  await until(() => again.isUpToDate());
  expect(await again.sendText(roomId, "one", "txn-1")).toBe(eventId);
});

it("shares a new token between two tabs of one account", async () => {
  const credentials = newCredentials();
  const first = await connectAndSync(credentials);
  // The second tab logs in, which invalidates the token of the first one.
  await vault.remove(accessTokenName(credentials.address));
  const second = await connectAndSync(credentials);
  const { room_id: roomId } = await second.createRoom({ name: "shared" });
  await until(() => first.getRoom(roomId) && first.isReady());
  await until(() => second.isReady() && second.isChatsReady());
  expect(first.client!.getAccessToken()).toBe(second.client!.getAccessToken());
  expect(await second.sendText(roomId, "still here")).toMatch(/^\$/);
});

it("fails over to the mirror when the home server is down, and back", async () => {
  const service = await connectAndSync();
  const { room_id: roomId } = await service.createRoom({ name: "before" });
  await server.controls.stopPort("main");
  try {
    await service.recreateOnNextMirror();
    expect(service.baseUrl).toBe(server.urls.mirror);
    await until(() => service.isChatsReady() && service.getRoom(roomId));
    expect(await service.sendText(roomId, "by the mirror")).toMatch(/^\$/);
  } finally {
    await server.controls.startPort("main");
  }
  server.controls.hang("/state");
  const left = service.client!;
  const waiting = expect(left.roomState(roomId)).rejects.toThrow("abort");
  await service.recreateOnNextMirror();
  expect(service.baseUrl).toBe(server.urls.main);
  left.http.abort(); // as its time limit does
  await waiting;
});

it("uses the mirror when a captive portal answers in place of the home server", async () => {
  const { fetch } = globalThis;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) =>
    String(input).startsWith(server.urls.main) ? new Response("<h1>Blocked</h1>") : fetch(input, init),
  );
  expect((await connectAndSync()).baseUrl).toBe(server.urls.mirror);
});

it("doesn't sign in when it is destroyed before a server was found", async () => {
  const credentials = newCredentials();
  server.controls.delay("/versions", 50);
  const connecting = connect(credentials);
  services[0].destroy();
  await connecting;
  expect(vault.get(accessTokenName(credentials.address))).toBeNull();
});

it("creates no database when it is destroyed before the library has loaded", async () => {
  const credentials = newCredentials();
  (await connectAndSync(credentials)).destroy();
  const name = `matrix-js-sdk:v7:${credentials.username}`;
  const isThere = async () => (await indexedDB.databases()).some((database) => database.name === name);
  expect(await isThere()).toBe(true);
  await Dexie.delete(name);

  const loading = Promise.withResolvers<void>();
  code.loaded = loading.promise;
  vi.mocked(loadLibrary).mockClear();
  const connecting = connect(credentials);
  await until(() => vi.mocked(loadLibrary).mock.calls.length === 2); // to check the token, and for the client
  services.at(-1)!.destroy();
  loading.resolve();
  await connecting;
  expect(await isThere()).toBe(false);
});

it("sends a new sync request after a change of network, without an error", async () => {
  const onSync = vi.fn();
  const service = await connectAndSync(newCredentials(), { onSync });
  await until(() => onSync.mock.lastCall![0] === "SYNCING");
  server.controls.hang("/sync");
  await service.createRoom({ name: "news" }); // ends the pending request; the next one gets no response
  const { room_id: roomId } = await service.createRoom({ name: "more news" });
  service.noticeNetworkChange();
  await until(() => service.getRoom(roomId));
  expect(onSync.mock.calls.flat()).not.toContain("RECONNECTING");
});

it("recovers after a time without any server", async () => {
  const service = await connectAndSync();
  server.controls.fail("/account/whoami", 500, "M_UNKNOWN", 3); // the first try, then both hosts
  await service.recreateOnNextMirror();
  expect(service.isReady()).toBe(false);
  await until(() => service.isReady() && service.isChatsReady());
});

it("keeps one client when `init` is called twice, and none when it is destroyed during a failover", async () => {
  const service = new MatrixClientService();
  services.push(service);
  service.setCredentials(newCredentials());
  const onSync = vi.fn();
  service.setHandlers({ onSync });
  await Promise.all([service.init(), service.init()]);
  expect(service.isReady()).toBe(true);
  await until(() => service.isChatsReady());
  const failover = service.recreateOnNextMirror();
  service.destroy();
  onSync.mockClear();
  await failover;
  await connectAndSync(); // a client that still runs would have synced by now, too
  expect(onSync).not.toHaveBeenCalled();
  await expect(service.sendText("!room:server", "")).rejects.toThrow("Client not initialized");
});
