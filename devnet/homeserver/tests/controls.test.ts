import { afterEach, beforeEach, expect, test } from "vitest";
import { startHomeserver, type HomeserverHandle } from "../index.ts";
import { newPerson, readFile, say, signIn } from "./people.ts";

let home: HomeserverHandle;
beforeEach(async () => void (home = await startHomeserver()));
afterEach(() => home.close());

const messages = async (client: Awaited<ReturnType<typeof newPerson>>, roomId: string) => {
  const { chunk } = await client.createMessagesRequest(roomId, null, 50, "b" as never);
  return chunk.flatMap((event) => event.content.body ?? []).reverse();
};

test("requests fail, hang or lose their response as planned, then work again", async () => {
  const { controls, urls } = home;
  const anna = await newPerson(urls.main, "anna");
  const { room_id } = await anna.createRoom({});

  controls.fail(/^PUT .*\/send\//, 413, "M_TOO_LARGE", 2);
  await expect(say(anna, room_id, "one", "1")).rejects.toMatchObject({ httpStatus: 413, errcode: "M_TOO_LARGE" });
  await expect(say(anna, room_id, "one", "1")).rejects.toThrow();
  await say(anna, room_id, "one", "1");

  controls.dropAnswer("/send/");
  await expect(say(anna, room_id, "two", "2")).rejects.toThrow("fetch failed");
  await say(anna, room_id, "two", "2"); // the first request had its effect
  expect(await messages(anna, room_id)).toEqual(["one", "two"]);

  controls.hang("/versions");
  const ending = new AbortController();
  const ask = () => fetch(`${urls.main}/_matrix/client/versions`, { signal: ending.signal });
  const asked = [ask(), ask()]; // either may be the first to arrive
  expect((await Promise.race(asked)).status).toBe(200);
  expect((await ask()).status).toBe(200);
  ending.abort();
  expect((await Promise.allSettled(asked)).map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
});

test("uploads and downloads can be slowed down or cut off", async () => {
  const { controls, urls } = home;
  const anna = await newPerson(urls.main, "anna");
  const file = new Blob([new Uint8Array(300_000)]);
  controls.throttle("/upload", { cutAfter: 100_000 });
  await expect(anna.uploadContent(file)).rejects.toThrow();
  const start = performance.now();
  controls.throttle("/upload", { bytesPerSecond: 1_000_000 });
  const address = (await anna.uploadContent(file)).content_uri;
  expect(performance.now() - start).toBeGreaterThan(290);

  const fetchSize = async () => (await readFile(anna, address)).size;
  controls.throttle("/download", { cutAfter: 100_000 });
  await expect(fetchSize()).rejects.toThrow();
  controls.throttle("/download", { bytesPerSecond: 1_000_000 });
  expect(await fetchSize()).toBe(file.size);
  expect(performance.now() - start).toBeGreaterThan(590);
});

test("the mirror works while the main port is stopped, and the main port restarts at the same address", async () => {
  const { controls, urls } = home;
  const anna = await newPerson(urls.main, "anna");
  const ask = (url: string) =>
    fetch(`${url}/_matrix/client/v3/account/whoami`, { headers: { authorization: `Bearer ${anna.getAccessToken()}` } });
  await Promise.all([controls.stopPort("main"), controls.stopPort("main")]);
  await expect(ask(urls.main)).rejects.toThrow();
  expect(await (await ask(urls.mirror)).json()).toMatchObject({ user_id: anna.getUserId() });
  await controls.startPort("main");
  expect((await ask(urls.main)).status).toBe(200);
});

test("a server started from a snapshot has the same rooms, sessions, files and transaction ids", async () => {
  const anna = await newPerson(home.urls.main, "anna");
  const { room_id } = await anna.createRoom({ name: "Kept" });
  const eventId = await say(anna, room_id, "hello", "1");
  const { content_uri } = await anna.uploadContent(new Blob(["file"]));
  const state = JSON.parse(JSON.stringify(home.snapshot()));
  const later = await startHomeserver({ state });
  try {
    expect(later.name).toBe(home.name);
    anna.http.opts.baseUrl = anna.baseUrl = later.urls.main;
    expect(await say(anna, room_id, "hello", "1")).toBe(eventId);
    expect(await messages(anna, room_id)).toEqual(["hello"]);
    expect(await (await readFile(anna, content_uri)).text()).toBe("file");
    expect(later.snapshot()).toEqual({ ...state, position: expect.any(Number) });
  } finally {
    await later.close();
  }
});

test("settings take effect at once, and accounts can be signed out and deactivated", async () => {
  const { controls, urls } = home;
  const anna = await newPerson(urls.main, "anna");
  const userId = anna.getUserId()!;
  const name = anna.getUserIdLocalpart()!;
  const { content_uri } = await anna.uploadContent(new Blob(["file"]));
  const readOpenly = async () => (await fetch(anna.mxcUrlToHttp(content_uri)!)).status;
  expect(await readOpenly()).toBe(404);
  controls.settings.openMedia = true;
  expect(await readOpenly()).toBe(200);
  controls.settings.turn = false;
  await expect(anna.turnServer()).rejects.toMatchObject({ httpStatus: 403 });

  const second = await signIn(urls.main, name, anna.getDeviceId()!);
  await expect(anna.whoami()).rejects.toMatchObject({ errcode: "M_UNKNOWN_TOKEN" }); // the same device has signed in again
  controls.expireTokens(userId);
  await expect(second.whoami()).rejects.toMatchObject({ errcode: "M_UNKNOWN_TOKEN" });
  controls.settings.loginsPerMinute = 2;
  await expect(signIn(urls.main, name)).rejects.toMatchObject({ errcode: "M_LIMIT_EXCEEDED" });
  controls.settings.loginsPerMinute = 0;
  controls.deactivate(userId);
  await expect(signIn(urls.main, name)).rejects.toMatchObject({ errcode: "M_USER_DEACTIVATED" });
});

test("fills a new group with messages of several days, and an existing one after its last event", async () => {
  const { controls, urls } = home;
  const [anna, ben] = [await newPerson(urls.main, "anna"), await newPerson(urls.main, "ben")];
  const people = [anna.getUserId()!, ben.getUserId()!];
  const roomId = controls.fill("Long ago", people, 300);
  const last = await say(ben, roomId, "last", "1");
  expect(controls.fill(roomId, people, 50)).toBe(roomId);

  const { chunk } = await ben.createMessagesRequest(roomId, null, 1000, "b" as never);
  const written = chunk.filter(({ type }) => type === "m.room.message").reverse();
  const times = written.map((event) => event.origin_server_ts);
  expect(times).toEqual([...times].sort((a, b) => a - b));
  expect(new Set(times.map((time) => new Date(time).toDateString())).size).toBeGreaterThan(5);
  expect(written.findIndex(({ event_id }) => event_id === last)).toBeGreaterThanOrEqual(300);
  expect(new Set(written.map(({ sender }) => sender))).toEqual(new Set(people));
  expect(new Set(written.map(({ content }) => content.msgtype))).toEqual(new Set(["m.text", "m.image"]));
});
