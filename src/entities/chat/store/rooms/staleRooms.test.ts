import { expect, it, vi } from "vitest";
import type { LocalRoom } from "#entities/chat/types";
import { cleanupStaleRooms } from "./staleRooms";

const HOUR = 3_600_000;
const ago = (hours: number) => Date.now() - hours * HOUR;

it("deletes only rooms that are certainly stale", async () => {
  vi.useFakeTimers();
  const rows: Partial<LocalRoom>[] = [
    { id: "left long ago", membership: "leave", lastMessageTimestamp: ago(24) },
    { id: "just left", membership: "leave", lastMessageTimestamp: ago(23) },
    { id: "gone from the server", membership: "join", syncedAt: ago(24) },
    { id: "not seen for a moment", membership: "join", syncedAt: ago(23) },
    { id: "never seen", membership: "join", lastMessageTimestamp: ago(1000) },
    { id: "client: quiet friend", membership: "join", lastMessageTimestamp: ago(1000), syncedAt: ago(1000) },
    { id: "client: silent stream", membership: "join", lastMessageTimestamp: ago(73) },
    { id: "client: friend turned into a stream", membership: "join", lastMessageTimestamp: ago(1000), peer: "50" },
    { id: "client: lively stream", membership: "join", lastMessageTimestamp: ago(72) },
    { id: "client: sticky stream", membership: "join", lastMessageTimestamp: ago(100) },
  ];
  const deleteRooms = vi.fn(async () => {});
  const count = await cleanupStaleRooms({
    getAllRooms: async () => rows as LocalRoom[],
    isRoomInSdk: (roomId) => roomId.startsWith("client"),
    getRoomHistoryVisibility: (roomId) => (roomId.endsWith("stream") ? "world_readable" : "shared"),
    async leaveForgetStreamRoom(roomId) {
      if (roomId.includes("sticky")) throw new Error("refused");
    },
    deleteRooms,
  });
  expect(count).toBe(3);
  expect(deleteRooms).toHaveBeenCalledExactlyOnceWith([
    "left long ago",
    "gone from the server",
    "client: silent stream",
  ]);
  vi.useRealTimers();
});
