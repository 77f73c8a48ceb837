import { expect, it } from "vitest";
import type { MatrixClientService, MatrixKit } from "#entities/chat/matrix/index";
import { matrixId } from "#entities/chat/identifiers";
import { hexEncodeName } from "#entities/platform/hexName";
import type { RawEvent } from "../clientRoom";
import { readMessage } from "./eventMessage";
import { createChatState } from "../state";

const CREATED = 1_000_000;
const service = { getRoom: () => ({ currentState: { getStateEvents: () => ({ getTs: () => CREATED }) } }) };

const [ANNAS, BENS] = ["PAnna", "PBen"].map((start) => start.padEnd(34, "x"));
const names: Record<string, string> = { [ANNAS]: "Anna", [BENS]: "Ben" };
const state = createChatState(
  {
    getUser: (address) => ({ address, name: names[address], image: "", about: "", site: "", language: "" }),
    hasNoProfile: () => false,
    enqueueProfiles: () => {},
  },
  service as unknown as MatrixClientService,
);
const idOf = (address: string) => matrixId(hexEncodeName(address).toLowerCase());
const [ANNA, BEN] = [idOf(ANNAS), idOf(BENS)];
const TX = "ab".repeat(32);

const read = (type: string, content: object, more: object = {}) =>
  readMessage(
    state,
    { event_id: "$1", type, sender: ANNA, content, origin_server_ts: CREATED + 120_000, ...more } as RawEvent,
    "!room",
  );

it.each<[string, object, object]>([
  ["m.text", { body: "hi", url_preview: { url: "https://a" } }, { type: "text", content: "hi", senderId: ANNAS }],
  ["m.image", { body: "cat", info: { mimetype: "image/png" } }, { type: "image", content: "cat.png" }],
  ["m.image", { body: "cat" }, { type: "image", content: "cat" }],
  ["m.video", { info: { videoNote: true } }, { type: "videoCircle" }],
  ["m.video", { info: {} }, { type: "video" }],
  ["m.audio", { info: { duration: 4500, waveform: [0, 1, 1024] } }, { type: "audio", fileInfo: { duration: 5 } }],
  ["m.file", { body: JSON.stringify({ name: "a", type: "audio/ogg", url: "u" }) }, { type: "file", content: "a" }],
  ["m.file", { body: JSON.stringify({ name: "a", type: "encrypted/image/png", url: "u" }) }, { type: "image" }],
  ["m.notice", { txId: TX, amount: 5, from: ANNAS, to: BENS }, { type: "transfer", content: "Sent 5 NUVOT" }],
  ["m.notice", { txId: TX, amount: 15e7, from: ANNAS, to: BENS }, { content: "Sent 1.5 NUVOT" }],
  ["m.notice", { txId: TX, amount: 5, from: BENS, to: ANNAS, body: "paid" }, { type: "text", content: "paid" }],
  ["m.encrypted", { body: "00" }, { type: "text", content: "[encrypted]" }],
])("reads %s %j", async (msgtype, content, expected) => {
  expect(await read("m.room.message", { msgtype, ...content })).toMatchObject(expected);
});

it("marks redacted messages as deleted", async () => {
  const redacted = { unsigned: { redacted_because: {} } };
  expect(await read("m.room.message", { body: "x" }, redacted)).toMatchObject({ deleted: true, content: "" });
  expect(await read("m.room.message", {})).toMatchObject({ deleted: true, content: "" });
});

const join = { membership: "join" };
const levels = (level: number) => ({ users: { [BEN]: level } });
it.each<[string, object, object, string | undefined]>([
  ["m.room.member", join, { state_key: ANNA }, "Anna joined"],
  ["m.room.member", join, { state_key: ANNA, origin_server_ts: CREATED + 30_000 }, undefined],
  [
    "m.room.member",
    join,
    { state_key: ANNA, origin_server_ts: CREATED + 30_000, unsigned: { prev_content: { membership: "leave" } } },
    "Anna joined",
  ],
  ["m.room.member", { ...join, displayname: "A" }, { state_key: ANNA, unsigned: { prev_content: join } }, undefined],
  ["m.room.member", { membership: "leave" }, { state_key: BEN }, "Anna removed Ben"],
  [
    "m.room.member",
    { membership: "leave" },
    { state_key: BEN, unsigned: { prev_content: { membership: "ban" } } },
    undefined,
  ],
  ["m.room.pinned_events", { pinned: ["$1"] }, {}, "Anna pinned message"],
  ["m.room.pinned_events", { pinned: ["$1"] }, { unsigned: { prev_content: { pinned: ["$1", "$2"] } } }, undefined],
  ["m.room.name", { name: "Team" }, {}, "Anna changed name"],
  ["m.room.name", { name: "Team" }, { origin_server_ts: CREATED + 30_000 }, "Anna created"],
  ["m.room.name", { name: "#" + "0f".repeat(28) }, {}, undefined],
  ["m.room.power_levels", levels(50), { unsigned: { prev_content: levels(0) } }, "Anna marked moderator Ben"],
  ["m.room.power_levels", levels(10), { unsigned: { prev_content: levels(0) } }, undefined],
  ["m.room.power_levels", levels(50), {}, undefined],
  ["m.room.topic", {}, {}, "Anna cleared description"],
  ["m.room.topic", {}, { state_key: undefined }, undefined], // a message, which any member may send
  ["m.room.encryption", {}, {}, undefined],
])("reads the state event %s %j %j", async (type, content, more, expected) => {
  expect((await read(type, content, { state_key: "", ...more }))?.content).toBe(expected);
});

it("reports in a one-to-one chat only that the other person has left", async () => {
  const { currentState } = service.getRoom();
  const room = { currentState: { ...currentState, getMembers: () => [], once: () => {} } };
  const own = { getRoom: () => room, getUserId: () => BEN } as unknown as MatrixClientService;
  const direct = createChatState(state.profiles, own);
  direct.matrixKit.value = { isTetatetChat: () => true } as unknown as MatrixKit;
  const textFor = async (sender: string, membership: string) => {
    const event = { event_id: "$1", type: "m.room.member", sender, state_key: sender, content: { membership } };
    return (await readMessage(direct, { ...event, origin_server_ts: CREATED + 120_000 }, "!room"))?.content;
  };
  expect([await textFor(ANNA, "join"), await textFor(BEN, "join"), await textFor(BEN, "leave")]).toEqual(
    Array(3).fill(undefined),
  );
  expect(await textFor(ANNA, "leave")).toBe("Anna left");
});

it("keeps only the first answers of a poll with thousands", async () => {
  const answers = Array.from({ length: 5000 }, (_, i) => ({ id: `a${i}`, body: `answer ${i}` }));
  const poll = await read("org.matrix.msc3381.poll.start", { question: { body: "?" }, answers });
  expect(poll?.pollInfo?.options.map(({ id }) => id)).toEqual(answers.slice(0, 20).map(({ id }) => id));
});

it("limits the length of a forwarded author's name", async () => {
  const origin = { sender_id: BENS, sender_name: "B".repeat(60_000) };
  const message = await read("m.room.message", { msgtype: "m.text", body: "Hi", forwarded_from: origin });
  expect(message?.forwardedFrom?.senderName).toHaveLength(128);
});
