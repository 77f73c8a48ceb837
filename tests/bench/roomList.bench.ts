import "#shared/lib/polyfills";
import { createClient, MatrixEvent, Room } from "matrix-js-sdk";
import { expect, it } from "vitest";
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
import { countUnread } from "#entities/chat/store/rooms/unreadCounts";
import { longestTask, withinBound } from "./measure";
import { processorTime } from "./processorTime";

const FEW = 100;
const MANY = 2000;
const MEMBERS = 10;
const EVENTS = 200;
const OWN_ID = "@me:localhost";

let count = 0;

function event(roomId: string, type: string, content: object, stateKey?: string): MatrixEvent {
  const n = count++;
  const state = stateKey === undefined ? {} : { state_key: stateKey };
  const raw = { event_id: `$${n}`, room_id: roomId, type, content, sender: OWN_ID, origin_server_ts: 1e12 + n };
  return new MatrixEvent({ ...raw, ...state });
}

async function say(room: Room): Promise<MatrixEvent> {
  const text = event(room.roomId, "m.room.message", { msgtype: "m.text", body: `Text ${count}` });
  await room.addLiveEvents([text], { addToState: false });
  return text;
}

/** An account whose client has just learnt of so many rooms. */
async function accountWith(rooms: number) {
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
  const state = createChatState({ getUser: () => undefined, hasNone: () => false, enqueueProfiles: () => {} }, service);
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
    async firstList() {
      await refreshRoomsFromSdk(state);
      showChangedRows(state);
      while (state.sortedRooms.value.length < rooms) await new Promise((resolve) => setTimeout(resolve, 5));
    },
    /** From the client's event to the list in its new order, without the waits in between. */
    async receive(events: number) {
      state.lastRecordedSyncState.value = "SYNCING";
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
        expect(state.sortedRooms.value[0].id).toBe(room.roomId);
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

it("the room list", async (context) => {
  const few = await accountWith(FEW);
  await few.firstList();
  await few.receive(EVENTS);
  const timeAmongFew = await few.receive(EVENTS);
  await few.end();

  const many = await accountWith(MANY);
  let work = 0;
  const longest = await longestTask(async () => (work = await processorTime(() => many.firstList())));
  withinBound(context, `work for the first list of ${MANY} rooms`, work, 2000);
  withinBound(context, "longest task of it", longest, 50);
  await many.receive(EVENTS);
  const timeAmongMany = await many.receive(EVENTS);
  withinBound(
    context,
    `one event in a room among ${MANY} and among ${FEW}`,
    timeAmongMany / timeAmongFew,
    1.5,
    "times",
  );
  await many.end();
});
