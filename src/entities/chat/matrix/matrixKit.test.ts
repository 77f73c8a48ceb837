import "#shared/lib/loading/polyfills";
import type { Room } from "matrix-js-sdk";
import { expect, it } from "vitest";
import { matrixId } from "#entities/chat/identifiers";
import { directRoomAliasHash } from "#entities/chat/directRoomAlias";
import type { MatrixClientService } from "./clientService";
import { getJoinRule, getMemberPowerLevel, getMemberPowerLevelExplicit, mayPerform } from "./powerLevels";
import { MatrixKit } from "./matrixKit";

const alice = matrixId("5031");
const bob = matrixId("5032");
const carol = matrixId("5033");

interface RoomFacts {
  name?: string;
  alias?: string;
  members?: string[];
  /** Contents of state events with an empty key. */
  state?: Record<string, object>;
}

function roomWith({ name = "", alias, members = [alice, bob], state = {} }: RoomFacts): Room {
  const event = (type: string) => state[type] && { getContent: () => state[type], getSender: () => alice };
  const currentState = {
    getMembers: () => members.map((userId) => ({ userId })),
    getStateEvents: (type: string, key?: string) => (key === undefined ? [event(type)].filter(Boolean) : event(type)),
    maySendStateEvent: () => false,
  };
  const room = {
    name,
    currentState,
    getCanonicalAlias: () => alias,
    getMember: () => null,
    getMyMembership: () => "join",
  };
  return room as unknown as Room;
}

const kitWith = (...rooms: Room[]) => new MatrixKit({ getRooms: () => rooms } as unknown as MatrixClientService);

it("distinguishes one-to-one rooms from groups", () => {
  const hash = directRoomAliasHash("5031", "5032")!;
  const isPublic = { "m.room.join_rules": { join_rule: "public" } };
  const cases: [RoomFacts, boolean][] = [
    [{ name: `#${hash}` }, true],
    [{ name: `#${hash}`, members: [alice, bob, carol] }, true],
    [{ name: `#${hash}`, members: [alice, bob, carol], state: isPublic }, false],
    [{ name: "Friends", alias: `#${hash}:server` }, true],
    [{ name: "Friends" }, false],
    [{ name: "Friends", members: [alice, bob, carol] }, false],
  ];
  for (const [facts, answer] of cases) {
    const room = roomWith(facts);
    expect(kitWith(room).isTetatetChat(room), JSON.stringify(facts)).toBe(answer);
  }
});

it("returns the name of the room that two users share, else the name that it would have", () => {
  const [a, b] = [{ id: "5031" }, { id: "5032" }];
  expect(kitWith(roomWith({ name: "#ours" })).tetatetId(a, b)).toBe("ours");
  expect(kitWith().tetatetId(b, a)).toBe(directRoomAliasHash("5031", "5032"));
  expect(kitWith().tetatetId(a, a)).toBeNull();
});

it("reads power levels, and treats the creator as administrator without them", () => {
  const unknown = roomWith({ state: { "m.room.create": {} } });
  expect([alice, bob].map((user) => getMemberPowerLevel(unknown, user))).toEqual([100, 0]);
  expect([alice, bob].map((user) => mayPerform(unknown, "m.room.topic", user))).toEqual([true, false]);

  const levels = { users: { [bob]: 50, "@5033:other.server": 100 }, users_default: 10, events: { "m.room.name": 60 } };
  const known = roomWith({ state: { "m.room.power_levels": levels } });
  expect([bob, carol].map((user) => getMemberPowerLevel(known, user))).toEqual([50, 10]);
  expect(getMemberPowerLevelExplicit(known, "nobody")).toBe(0);
  expect(["m.room.topic", "m.room.name"].map((type) => mayPerform(known, type, bob))).toEqual([true, false]);
  expect(getJoinRule(known)).toBe("invite");
});
