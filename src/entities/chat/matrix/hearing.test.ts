import type { MatrixClient } from "matrix-js-sdk";
import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { afterEach, expect, it, vi } from "vitest";
import { Hearing } from "./hearing";

afterEach(() => void vi.useRealTimers());

const client = { getUserId: () => "@anna:server", getRooms: () => [] as unknown } as MatrixClient;

it("knows a server that was set back although it has told of many events since, and hears all once it is time", async () => {
  vi.useFakeTimers();
  const hearing = new Hearing();
  const asked: unknown[] = [];
  const hear = (since: string, next_batch: string) =>
    hearing.hear(client, { since }, async (question) => {
      asked.push(question.since);
      return { next_batch } as ISyncResponse;
    });
  await hear("s124_19_20_138_96", "s126_0_0_139_96"); // it was only started anew
  expect(asked.splice(0)).toHaveLength(1);
  await hear("s126_0_0_139_96", "s130_0_0_139_95");
  expect(asked.splice(0)).toEqual(["s126_0_0_139_96", undefined]);
  await hear("s130_0_0_139_95", "s90_0_0_100_80"); // once more, too soon
  expect(asked.splice(0)).toHaveLength(1);
  vi.advanceTimersByTime(600_001);
  await hear("s90_0_0_100_80", "s91_0_0_100_80");
  expect(asked).toEqual([undefined]);
});

it("takes the state from the latest events when all is told anew", async () => {
  const member = (membership: string) => ({
    type: "m.room.member",
    state_key: "@anna:server",
    content: { membership },
  });
  const room = { state: { events: [member("leave")] }, timeline: { events: [member("invite"), member("join")] } };
  const answer = { next_batch: "s1", rooms: { join: { "!room": room } } } as unknown as ISyncResponse;
  await new Hearing().hear(client, {}, async () => answer);
  expect(room.state.events).toEqual([member("join")]);
});

it("goes on with the news when the server can't tell the invitations", async () => {
  const hearing = new Hearing();
  const invitations = expect(hearing.hearInvitations()).rejects.toThrow("too long");
  const news = { next_batch: "s2_0_0_1_1" } as ISyncResponse;
  const answer = hearing.hear(client, { since: "s1_0_0_1_1" }, async ({ since }) => {
    if (!since) throw new Error("It took too long");
    return news;
  });
  expect(await answer).toBe(news);
  await invitations;
});
