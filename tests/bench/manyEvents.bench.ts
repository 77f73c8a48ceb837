import { RoomEvent } from "matrix-js-sdk";
import { it } from "vitest";
import { handleTimelineEvent } from "#entities/chat/store/events/liveEvents";
import { handleReceiptEvent } from "#entities/chat/store/reading/receivedReceipts";
import { accountWith, say } from "./account";
import { withinBound } from "./measure";
import { processorTime } from "./processorTime";

const ROOMS = 1250;
/** The number of events that a sync response has for each room. */
const EVENTS = 4;

it("a sync response with many events, as after a night", async (context) => {
  const account = await accountWith(ROOMS);
  await account.firstList();
  const { state, client } = account;
  const { messages, rooms } = state.chatDbKitRef.value!;
  const receive = async () => {
    const last: string[] = [];
    for (const room of client.getRooms()) {
      room.on(RoomEvent.Receipt, (event) => void handleReceiptEvent(state, event, room));
      for (let n = 0; n < EVENTS; n++) {
        const event = await say(room, `@${room.roomId.slice(1).split(":")[0]}a1:localhost`);
        void handleTimelineEvent(state, event, room.roomId);
        if (n === EVENTS - 1) last.push(event.getId()!);
      }
    }
    const isRead = async () => {
      const rows = await rooms.getAllRooms();
      return rows.every(({ lastReadOutboundTs, unreadCount }) => lastReadOutboundTs && unreadCount === EVENTS);
    };
    while ((await messages.getOfAnyRoom(last)).length < ROOMS || !(await isRead()))
      await new Promise((resolve) => setTimeout(resolve, 250));
  };
  const start = performance.now();
  const work = await processorTime(receive);
  withinBound(
    context,
    `time until ${ROOMS * EVENTS} events of one sync response are stored`,
    performance.now() - start,
    15_000,
  );
  withinBound(context, "processor time for them", work, 6000);
  await account.end();
});
