import type { MatrixClient } from "matrix-js-sdk";
import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { afterEach, expect, it, vi } from "vitest";
import { SyncRequests } from "./syncRequests";

afterEach(() => void vi.useRealTimers());

const client = { getUserId: () => "@anna:server", getRooms: () => [] as unknown } as MatrixClient;

it("makes a full sync when the server was restored from a backup, at most every 10 minutes", async () => {
  vi.useFakeTimers();
  const syncRequests = new SyncRequests();
  const tokens: unknown[] = [];
  const sync = (since: string, next_batch: string) =>
    syncRequests.send(client, { since }, async (query) => {
      tokens.push(query.since);
      return { next_batch } as ISyncResponse;
    });
  await sync("s124_19_20_138_96", "s126_0_0_139_96"); // only restarted: no stored counter has gone back
  expect(tokens.splice(0)).toHaveLength(1);
  await sync("s126_0_0_139_96", "s130_0_0_139_95"); // restored, although it has more events by now
  expect(tokens.splice(0)).toEqual(["s126_0_0_139_96", undefined]);
  await sync("s130_0_0_139_95", "s90_0_0_100_80"); // restored again, too soon
  expect(tokens.splice(0)).toHaveLength(1);
  vi.advanceTimersByTime(600_001);
  await sync("s90_0_0_100_80", "s91_0_0_100_80");
  expect(tokens).toEqual([undefined]);
});

it("brings the state of a full sync up to date with the events of the timeline", async () => {
  const member = (membership: string) => ({
    type: "m.room.member",
    state_key: "@anna:server",
    content: { membership },
  });
  const room = { state: { events: [member("leave")] }, timeline: { events: [member("invite"), member("join")] } };
  const response = { next_batch: "s1", rooms: { join: { "!room": room } } } as unknown as ISyncResponse;
  await new SyncRequests().send(client, {}, async () => response);
  expect(room.state.events).toEqual([member("join")]);
});

it("continues the sync when the server can't list the invitations", async () => {
  const syncRequests = new SyncRequests();
  const invitations = expect(syncRequests.fetchInvitations()).rejects.toThrow("too long");
  const response = { next_batch: "s2_0_0_1_1" } as ISyncResponse;
  const syncing = syncRequests.send(client, { since: "s1_0_0_1_1" }, async ({ since }) => {
    if (!since) throw new Error("It took too long");
    return response;
  });
  expect(await syncing).toBe(response);
  await invitations;
});
