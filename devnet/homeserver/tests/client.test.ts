/** Tests the requests that the messenger sends on our home server and, if HOMESERVER is set, on a real one. */
import { Direction, Filter, type MatrixClient } from "matrix-js-sdk";
import { afterAll, afterEach, describe, expect, test } from "vitest";
import { startHomeserver } from "../index.ts";
import { addressOf, newPerson, readFile, say, signIn, startSync } from "./people.ts";
import { realHomeserver } from "./realHomeserver.ts";
import { startRelay } from "./relay.ts";

const own = await startHomeserver();
afterAll(own.close);
const servers = [{ name: "our home server", url: own.urls.main, amount: 1000 }];
if (realHomeserver) servers.push({ name: "a real home server", url: realHomeserver, amount: 100 });

const until = (check: () => unknown) => expect.poll(() => check()).toBeTruthy();

/** All message texts of a room, oldest first, read in pages from the end. */
async function history(client: MatrixClient, roomId: string) {
  const bodies: string[] = [];
  for (let from: string | undefined | null = null; from !== undefined;) {
    const { chunk, end } = await client.createMessagesRequest(roomId, from, 60, Direction.Backward);
    for (const event of chunk) if (event.content.body) bodies.unshift(event.content.body);
    from = end;
  }
  return bodies;
}

/** Sends a request without the client library, and returns the status and error code. */
async function ask(client: MatrixClient, request: string, body?: object) {
  const [method, path] = request.split(" ");
  const answer = await fetch(`${client.getHomeserverUrl()}/_matrix/client/v3${path}`, {
    method,
    headers: { authorization: `Bearer ${client.getAccessToken()}` },
    body: body && JSON.stringify(body),
  });
  const { errcode } = await answer.json();
  return errcode ? `${answer.status} ${errcode}` : `${answer.status}`;
}

describe.each(servers)("$name", ({ url, amount }) => {
  const syncing: MatrixClient[] = [];
  afterEach(() => syncing.splice(0).forEach((client) => client.stopClient()));

  async function person(name: string, baseUrl = url) {
    const client = await newPerson(baseUrl, name);
    syncing.push(client);
    return client;
  }

  async function roomOf(creator: MatrixClient, ...guests: MatrixClient[]) {
    const { room_id } = await creator.createRoom({ name: "Room", invite: guests.map((guest) => guest.getUserId()!) });
    for (const guest of guests) await guest.joinRoom(room_id);
    return room_id;
  }

  test("an invited user joins, receives messages, marks them as read and loads earlier ones", async () => {
    const [anna, ben] = [await person("anna"), await person("ben")];
    const received = await startSync(ben);
    const { room_id } = await anna.createRoom({ name: "Garden", invite: [ben.getUserId()!] });
    await until(() => ben.getRoom(room_id)?.getMyMembership() === "invite");
    expect(ben.getRoom(room_id)!.name).toBe("Garden");
    expect(ben.getRoom(room_id)!.getMember(anna.getUserId()!)?.membership).toBe("join");

    await ben.joinRoom(room_id);
    const bodies = Array.from({ length: 12 }, (_, index) => `message ${index}`);
    const ids: string[] = [];
    for (const body of bodies.slice(0, 11)) ids.push(await say(anna, room_id, body));
    await until(() => received.includes("message 10"));
    const room = ben.getRoom(room_id)!;
    expect(room.getUnreadNotificationCount()).toBe(11);
    expect(await ask(anna, `PUT /rooms/${encodeURIComponent(room_id)}/redact/${ids[0]}/1`, {})).toBe("200");
    ids.push(await say(anna, room_id, bodies[11])); // a real server may send the lower count only with the next message
    await until(() => received.includes("message 11") && room.getUnreadNotificationCount() === 11);

    await startSync(anna);
    const last = ids.at(-1)!;
    await ben.setRoomReadMarkers(room_id, last, room.findEventById(last));
    await until(() => anna.getRoom(room_id)?.getEventReadUpTo(ben.getUserId()!) === last);
    await until(() => room.getUnreadNotificationCount() === 0);

    await ben.scrollback(room, 50);
    const events = room.getLiveTimeline().getEvents();
    expect(events.flatMap((event) => event.getContent().body ?? [])).toEqual(bodies.slice(1));
    expect(events[0].getType()).toBe("m.room.create");
  });

  test("an invitation counts as unread when the user's receipt is before it", async () => {
    const [anna, ben] = [await person("anna"), await person("ben")];
    await startSync(ben);
    const { room_id } = await anna.createRoom({ name: "Garden" });
    const earlier = await say(anna, room_id, "before Ben");
    await anna.invite(room_id, ben.getUserId()!);
    await ben.joinRoom(room_id);
    await until(() => ben.getRoom(room_id)?.getMyMembership() === "join");
    const room = ben.getRoom(room_id)!;
    expect(room.getUnreadNotificationCount()).toBe(0);
    await ben.setRoomReadMarkersHttpRequest(room_id, earlier, earlier);
    await until(() => room.getUnreadNotificationCount() === 1);
    const arrival = room.getMember(ben.getUserId()!)!.events.member!.getId()!;
    await ben.setRoomReadMarkersHttpRequest(room_id, arrival, arrival);
    await until(() => room.getUnreadNotificationCount() === 0);
  });

  test("an uploaded file can be downloaded unchanged, but only with an access token", async () => {
    const anna = await person("anna");
    const { content_uri } = await anna.uploadContent(new Blob(["some words"], { type: "text/plain" }), {
      name: "a b.txt",
    });
    expect(await (await readFile(anna, content_uri)).text()).toBe("some words");
    const answer = await fetch(addressOf(anna, content_uri));
    expect([answer.status, answer.headers.get("access-control-allow-origin")]).toEqual([401, "*"]);
  });

  test("a client receives missed messages after its connection broke", async () => {
    const relay = await startRelay(url);
    const [anna, ben] = [await person("anna"), await person("ben", relay.url)];
    const roomId = await roomOf(anna, ben);
    const received = await startSync(ben);
    await relay.cut();
    await until(() => ben.getSyncState() === "RECONNECTING");
    await say(anna, roomId, "while you were away");
    await relay.restore();
    ben.retryImmediately();
    await until(() => received.includes("while you were away"));
    ben.stopClient();
    await relay.cut();
  });

  test("a message sent twice with the same transaction id is stored once, even after a new sign-in", async () => {
    const anna = await person("anna");
    const roomId = await roomOf(anna);
    const first = await say(anna, roomId, "once", "t1");
    const username = anna.getUserIdLocalpart()!;
    const again = await signIn(url, username, anna.getDeviceId()!);
    expect(await say(again, roomId, "once", "t1")).toBe(first);
    expect(await say(await signIn(url, username), roomId, "once", "t1")).not.toBe(first);
  });

  test("many messages, sent in ten parallel series, arrive once and in order", async () => {
    const [anna, ben] = [await person("anna"), await person("ben")];
    const roomId = await roomOf(anna, ben);
    const everything = Filter.fromJson(ben.getUserId(), "", { room: { timeline: { limit: 2000 } } });
    const received = await startSync(ben, { filter: everything });
    const lane = (number: number) => Array.from({ length: amount / 10 }, (_, index) => `${number}:${index}`);
    const lanes = Array.from({ length: 10 }, (_, number) => lane(number));
    const sendLane = async (bodies: string[]) => {
      for (const body of bodies) await say(anna, roomId, body);
    };
    await Promise.all(lanes.map(sendLane));
    await until(() => received.length >= amount);

    expect(await history(ben, roomId)).toEqual(received);
    expect(received).toHaveLength(amount);
    for (const [number, bodies] of lanes.entries())
      expect(received.filter((body) => body.startsWith(`${number}:`))).toEqual(bodies);
  });

  test("users can only do what their power level allows, and get the right error otherwise", async () => {
    const [anna, ben, cara, dan] = await Promise.all(["anna", "ben", "cara", "dan"].map((name) => person(name)));
    const [a, b, c, d] = [anna, ben, cara, dan].map((client) => client.getUserId()!);
    const alias = `direct-${anna.getUserIdLocalpart()}`;
    const create = (more: object) => ({ name: "Group", invite: [b, c], room_version: "11", ...more });
    const levels = { users: { [a]: 100, [c]: 50 }, users_default: 0, state_default: 50, invite: 0 };
    const { room_id } = await anna.createRoom(
      create({ room_alias_name: alias, power_level_content_override: levels }) as object,
    );
    const server = a.slice(a.indexOf(":"));
    const path = `/rooms/${encodeURIComponent(room_id)}`;
    const aliasPath = `/directory/room/${encodeURIComponent(`#${alias}${server}`)}`;
    const event = await say(anna, room_id, "hello");
    const reaction = { "m.relates_to": { rel_type: "m.annotation", event_id: event, key: "+" } };

    const steps: [MatrixClient, string, object | undefined, string][] = [
      [dan, `POST /join/${room_id}`, {}, "403 M_FORBIDDEN"],
      [ben, `POST /join/${room_id}`, {}, "200"],
      [cara, `POST /join/${room_id}`, {}, "200"],
      [dan, `PUT ${path}/send/m.room.message/1`, { body: "", msgtype: "m.text" }, "403 M_FORBIDDEN"],
      [dan, `GET ${path}/messages?dir=b`, undefined, "403 M_FORBIDDEN"],
      [dan, `GET ${path}/initialSync`, undefined, "403 M_FORBIDDEN"],
      // the default levels require 100 for these, whatever the level of other state
      [ben, `PUT ${path}/state/m.room.encryption/key`, {}, "403 M_FORBIDDEN"],
      [cara, `PUT ${path}/state/m.room.encryption/key`, {}, "403 M_FORBIDDEN"],
      [
        cara,
        `PUT ${path}/state/m.room.power_levels/`,
        { ...levels, users: { [a]: 100, [c]: 50, [b]: 50 } },
        "403 M_FORBIDDEN",
      ],
      [cara, `PUT ${path}/state/m.room.pinned_events/`, { pinned: [event] }, "200"],
      [ben, `PUT ${path}/state/m.room.pinned_events/`, { pinned: [] }, "403 M_FORBIDDEN"],
      [ben, `PUT ${path}/redact/$unknown/7`, {}, "404 M_NOT_FOUND"],
      // a map of event levels replaces the whole default one
      [anna, `PUT ${path}/state/m.room.power_levels/`, { ...levels, events: { "m.room.encryption": 0 } }, "200"],
      [ben, `PUT ${path}/state/m.room.encryption/key`, {}, "200"],
      [cara, `PUT ${path}/state/m.room.power_levels/`, { ...levels, users: { [a]: 100, [c]: 50, [b]: 50 } }, "200"],
      [
        cara,
        `PUT ${path}/state/m.room.power_levels/`,
        { ...levels, users: { [a]: 100, [c]: 50, [b]: 0 } },
        "403 M_FORBIDDEN",
      ],
      [cara, `PUT ${path}/state/m.room.power_levels/`, { ...levels, users: { [c]: 50 } }, "403 M_FORBIDDEN"],
      [anna, `PUT ${path}/state/m.room.power_levels/`, { users: { [a]: "100" } }, "400 M_BAD_JSON"],
      [anna, `PUT ${path}/state/m.room.power_levels/`, { users: { [a]: 100, nobody: 0 } }, "400 M_UNKNOWN"],
      [cara, `PUT ${path}/state/own.state/${b}`, {}, "403 M_FORBIDDEN"],
      [ben, `PUT ${path}/send/m.reaction/2`, reaction, "200"],
      [ben, `PUT ${path}/send/m.reaction/3`, reaction, "400 M_DUPLICATE_ANNOTATION"],
      [ben, `PUT ${path}/send/m.room.message/5`, { body: "no type" }, "400 M_UNKNOWN"],
      [ben, `PUT ${path}/send/m.call.hangup/6`, { duration: 0.5 }, "400 M_BAD_JSON"],
      [ben, `PUT ${path}/send/m.room.message/4`, { body: "x".repeat(65_000), msgtype: "m.text" }, "413 M_TOO_LARGE"],
      [ben, `POST ${path}/read_markers`, { "m.fully_read": "$unknown" }, "404 M_UNKNOWN"],
      [anna, `PUT ${path}/state/m.room.join_rules/`, { join_rule: "public" }, "200"],
      [ben, `PUT ${path}/send/m.call.invite/8`, {}, "403 M_FORBIDDEN"],
      [anna, `PUT ${path}/state/m.room.join_rules/`, { join_rule: "invite" }, "200"],
      [ben, `PUT ${path}/typing/${a}`, { typing: true }, "400 M_FORBIDDEN"],
      [cara, `POST ${path}/kick`, { user_id: a }, "403 M_FORBIDDEN"],
      [ben, `POST ${path}/invite`, { user_id: a }, "403 M_FORBIDDEN"],
      [ben, `POST ${path}/invite`, { user_id: d }, "200"],
      [dan, `POST ${path}/leave`, {}, "200"],
      [anna, `POST ${path}/kick`, { user_id: d }, "403 M_FORBIDDEN"],
      [anna, `POST ${path}/ban`, { user_id: d }, "200"],
      [dan, `POST /join/${room_id}`, {}, "403 M_BAD_STATE"],
      [anna, `POST ${path}/invite`, { user_id: d }, "403 M_BAD_STATE"],
      [anna, `POST ${path}/unban`, { user_id: d }, "200"],
      [ben, "POST /createRoom", create({ room_alias_name: alias, invite: [] }), "400 M_ROOM_IN_USE"],
      [dan, `DELETE ${aliasPath}`, undefined, "403 M_FORBIDDEN"],
      [ben, `POST ${path}/forget`, {}, "400 M_UNKNOWN"],
      ...[anna, ben, cara].map((who): (typeof steps)[0] => [who, `POST ${path}/leave`, {}, "200"]),
      [anna, `POST /join/${encodeURIComponent(`#${alias}${server}`)}`, {}, "404 M_UNKNOWN"],
      [anna, `DELETE ${aliasPath}`, undefined, "200"],
      [anna, `GET ${aliasPath}`, undefined, "404 M_NOT_FOUND"],
      [anna, "POST /createRoom", create({ room_version: "12", power_level_content_override: levels }), "400 M_UNKNOWN"],
      [anna, "GET /register/available?username=5050", undefined, "400 M_INVALID_USERNAME"],
      [anna, `GET /register/available?username=${ben.getUserIdLocalpart()}`, undefined, "400 M_USER_IN_USE"],
      [anna, "GET /sync?filter=99", undefined, "400 M_INVALID_PARAM"],
      [anna, `GET /rooms/!unknown${server}/messages?dir=b`, undefined, "403 M_FORBIDDEN"],
      [anna, "POST /join/unknown", {}, "400 M_UNKNOWN"],
      [anna, "GET /no/such/thing", undefined, "404 M_UNRECOGNIZED"],
    ];
    const answers: string[] = [];
    for (const [who, request, body] of steps) answers.push(await ask(who, request, body));
    const names = steps.map(([who, request]) => `${who.getUserIdLocalpart()} ${request}`);
    expect(answers.map((answer, index) => `${names[index]} → ${answer}`)).toEqual(
      steps.map(([, , , expected], index) => `${names[index]} → ${expected}`),
    );
  });
});
