import "#shared/lib/loading/polyfills";
import { it } from "vitest";
import { effectScope, watch } from "vue";
import { type IncomingMessage } from "#entities/chat/db/index";
import { closeChatDb, initChatDb } from "#entities/chat/kit/index";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { setChatDbKit } from "#entities/chat/store/account";
import { setActiveRoom } from "#entities/chat/store/conversation/openRoom";
import { createTimeline } from "#entities/chat/store/conversation/timeline";
import { createChatState } from "#entities/chat/store/state";
import { medianTime, withinBound } from "./measure";

const FEW = 1000;
const MANY = 100_000;
const BATCH = 5000;
const ROOMS = 2;
const TURNS = 50;

/** Creates an account whose rooms have this many messages each. */
async function accountWith(stored: number) {
  const state = createChatState(
    { getUser: () => undefined, hasNoProfile: () => false, enqueueProfiles: () => {} },
    getMatrixClientService(),
  );
  const scope = effectScope();
  const timeline = scope.run(() => createTimeline(state))!;
  const kit = initChatDb(`bench-open-${stored}`, async () => undefined);
  setChatDbKit(state, kit);
  const message = (roomId: string, n: number): IncomingMessage => ({
    eventId: `$${roomId}-${n}`,
    roomId,
    senderId: "PPeer",
    content: `Text ${n} of common length, as people write them to each other all day long.`,
    timestamp: 1e12 + n,
    type: "text",
  });
  for (let room = 0; room < ROOMS; room++) {
    for (let start = 0; start < stored; start += BATCH) {
      const batch = Array.from({ length: Math.min(BATCH, stored) }, (_, n) => message(`!${room}`, start + n));
      await kit.db.messages.bulkAdd(batch.map((one) => kit.eventWriter.toLocalMessage(one)));
    }
  }
  return {
    /** Opens a room, and waits until its messages can be rendered. */
    async open(roomId: string) {
      const isShown = new Promise<void>((resolve) => {
        const stop = watch(
          () => timeline.messages,
          (messages) => {
            if (!messages.length) return;
            stop();
            resolve();
          },
          { flush: "sync" },
        );
      });
      setActiveRoom(state, roomId);
      await isShown;
    },
    async end() {
      state.timers.end();
      scope.stop();
      await closeChatDb();
    },
  };
}

async function openingTime(stored: number): Promise<number> {
  const account = await accountWith(stored);
  let turn = 0;
  const time = await medianTime(() => account.open(`!${turn++ % ROOMS}`), TURNS);
  await account.end();
  return time;
}

it("opening a room, however many messages are stored", async (context) => {
  const few = await openingTime(FEW);
  const many = await openingTime(MANY);
  withinBound(context, `opening a room with ${MANY} stored messages and with ${FEW}`, many / few, 1.3, "times");
  withinBound(context, `opening a room with ${MANY} stored messages`, many, 50);
});
