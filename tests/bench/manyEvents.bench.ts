import { RoomEvent } from "matrix-js-sdk";
import { it } from "vitest";
import { handleTimelineEvent } from "#entities/chat/store/events/liveEvents";
import { handleReceiptEvent } from "#entities/chat/store/reading/peerReceipts";
import { accountWith, say } from "./account";
import { withinBound } from "./measure";

const ROOMS = 1250;
/** As many as the sync brings of each room. */
const EVENTS = 4;

it("an answer with many events, as after a night", async (context) => {
  const account = await accountWith(ROOMS);
  await account.firstList();
  const { state, client } = account;
  const { messages, eventWriter } = state.chatDbKitRef.value!;
  const start = performance.now();
  const taken: Promise<void>[] = [];
  const last: string[] = [];
  for (const room of client.getRooms()) {
    room.on(RoomEvent.Receipt, (event) => handleReceiptEvent(state, event, room));
    for (let n = 0; n < EVENTS; n++) {
      const event = await say(room, `@${room.roomId.slice(1).split(":")[0]}a1:localhost`);
      taken.push(handleTimelineEvent(state, event, room.roomId));
      if (n === EVENTS - 1) last.push(event.getId()!);
    }
  }
  await Promise.all(taken);
  await eventWriter.flushWriteBuffer();
  const isRead = async () => {
    const rows = await state.chatDbKitRef.value!.rooms.getAllRooms();
    return rows.every(({ lastReadOutboundTs }) => lastReadOutboundTs);
  };
  while ((await messages.getByEventIds(last)).length < ROOMS || !(await isRead()))
    await new Promise((resolve) => setTimeout(resolve, 50));
  withinBound(context, `storing ${ROOMS * EVENTS} events of one answer`, performance.now() - start, 10_000);
  await account.end();
});
