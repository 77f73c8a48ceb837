/** Creates an account with many rooms, whose client has just received them. */
import "#shared/lib/loading/polyfills";
import { createClient, MatrixEvent, Room } from "matrix-js-sdk";
import { expect } from "vitest";
import { effectScope } from "vue";
import { Hcrypto } from "#entities/chat/crypto/index";
import { closeChatDb, initChatDb } from "#entities/chat/kit/index";
import { getMatrixClientService, MatrixKit, resetMatrixClientService } from "#entities/chat/matrix/index";
import { setChatDbKit, setHelpers } from "#entities/chat/store/account";
import { handleTimelineEvent } from "#entities/chat/store/events/liveEvents";
import { markRoomChanged, refreshRoomsFromSdk } from "#entities/chat/store/rooms/refreshRooms";
import { showChangedRows, watchSortedRooms } from "#entities/chat/store/rooms/sortedRooms";
import { createChatState } from "#entities/chat/store/state";
import { watchStoredRooms } from "#entities/chat/store/rooms/mirrorStoredRooms";
import { countUnread } from "#entities/chat/store/reading/unreadCount";
import { sleep } from "#shared/lib/async/timeout";

const MEMBERS = 10;
const OWN_ID = "@me:localhost";

let count = 0;

function event(roomId: string, type: string, content: object, stateKey?: string, sender = OWN_ID): MatrixEvent {
  const n = count++;
  const state = stateKey === undefined ? {} : { state_key: stateKey };
  const raw = { event_id: `$${n}`, room_id: roomId, type, content, sender, origin_server_ts: 1e12 + n };
  return new MatrixEvent({ ...raw, ...state });
}

export async function say(room: Room, sender?: string): Promise<MatrixEvent> {
  const text = event(room.roomId, "m.room.message", { msgtype: "m.text", body: `Text ${count}` }, undefined, sender);
  await room.addLiveEvents([text], { addToState: false });
  return text;
}

export async function accountWith(rooms: number) {
  const client = createClient({ baseUrl: "http://localhost", userId: OWN_ID });
  for (let n = 0; n < rooms; n++) {
    const room = new Room(`!${n}:localhost`, client, OWN_ID);
    const members = Array.from({ length: MEMBERS }, (_, i) => (i ? `@${n}a${i}:localhost` : OWN_ID));
    room.currentState.setStateEvents([
      event(room.roomId, "m.room.name", { name: `Room ${n}` }, ""),
      ...members.map((id) => event(room.roomId, "m.room.member", { membership: "join", displayname: id }, id)),
    ]);
    await say(room);
    room.recalculate();
    client.store.storeRoom(room);
  }
  const service = Object.assign(getMatrixClientService(), { client, ready: true });
  const state = createChatState(
    { getUser: () => undefined, hasNoProfile: () => false, enqueueProfiles: () => {} },
    service,
  );
  const scope = effectScope();
  scope.run(() => {
    watchSortedRooms(state);
    watchStoredRooms(state);
  });
  setChatDbKit(
    state,
    initChatDb(`bench-${rooms}`, async () => undefined),
  );
  setHelpers(state, new MatrixKit(service), new Hcrypto());

  return {
    client,
    state,
    async firstList() {
      await refreshRoomsFromSdk(state);
      showChangedRows(state);
      while (state.rooms.sortedRooms.value.length < rooms) await sleep(5);
    },
    /** Measures the time from an event to the sorted room list, without the debounce delays in between. */
    async receive(events: number) {
      await state.rooms.missedStored.value; // else remaining work for the first list would be measured, too
      while (state.rooms.unsortedRoomIds.size || state.timers.isRunning("rebuild rooms")) await sleep(5);
      const start = performance.now();
      for (let n = 0; n < events; n++) {
        const room = client.getRoom(`!${(n * 37) % rooms}:localhost`)!;
        const text = await say(room);
        markRoomChanged(state, room.roomId);
        await handleTimelineEvent(state, text, room.roomId);
        await state.chatDbKitRef.value!.eventWriter.flushWriteBuffer();
        await refreshRoomsFromSdk(state);
        showChangedRows(state);
        countUnread(state);
        expect(state.rooms.sortedRooms.value[0].id).toBe(room.roomId);
      }
      return performance.now() - start;
    },
    async end() {
      state.timers.end();
      scope.stop();
      await closeChatDb();
      resetMatrixClientService();
    },
  };
}
