import { expect, it } from "vitest";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import type { LocalRoom } from "#entities/chat/types";
import { createChatState } from "../state";
import { patchSortedRooms } from "./sortedRooms";

it("keeps the latest activity first when several rooms change at once", () => {
  const state = createChatState(
    { getUser: () => undefined, hasNoProfile: () => false, enqueueProfiles: () => {} },
    getMatrixClientService(),
  );
  const change = (times: Record<string, number>) => {
    for (const [id, updatedAt] of Object.entries(times))
      state.rooms.storedRoomMap.value.set(id, {
        id,
        name: id,
        members: [],
        membership: "join",
        updatedAt,
      } as never as LocalRoom);
    patchSortedRooms(state, Object.keys(times));
    return state.rooms.sortedRooms.value.map(({ id }) => id).join("");
  };
  expect(change({ a: 5, b: 4, c: 3 })).toBe("abc");
  expect(change({ c: 8, b: 9 })).toBe("bca");
});
