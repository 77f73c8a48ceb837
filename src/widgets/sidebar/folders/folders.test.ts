import { expect, test } from "vitest";
import type { DisplayRoom } from "#entities/chat/types";
import type { Channel } from "#entities/platform/channels/index";
import { withChannels } from "./folders";

test("channels are sorted among the rooms by time, and the rooms keep their order", () => {
  const room = (id: string, updatedAt: number) => ({ id, updatedAt }) as DisplayRoom;
  const channel = (name: string, time?: number) => ({ name, lastContent: time ? { time } : null }) as Channel;
  const rooms = [room("pinned", 4000), room("new", 5000), room("old", 2000)];
  const channels = [channel("silent"), channel("3", 3), channel("5", 5), channel("2", 2)];
  const rows = withChannels(rooms, channels).map((row) => ("id" in row ? row.id : row.name));
  expect(rows).toEqual(["5", "pinned", "new", "3", "old", "2", "silent"]);
});
