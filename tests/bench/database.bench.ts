import { it } from "vitest";
import {
  ChatDatabase,
  EventWriter,
  MessageRepository,
  RoomRepository,
  type IncomingMessage,
} from "#entities/chat/db/index";
import { longestTask, withinBound } from "./measure";

const ROOMS = 20;
const FEW = 2000;
const MANY = 200_000;
const WRITTEN = 10_000;
const BOUND = 1.3;

let count = 0;

function received(): IncomingMessage {
  const n = count++;
  const content = `Text ${n} of common length, as people write them to each other all day long.`;
  return { eventId: `$${n}`, roomId: `!${n % ROOMS}`, senderId: "PPeer", content, timestamp: 1e12 + n, type: "text" };
}

const batchOf = (size: number) => Array.from({ length: size }, received);

/** Creates a database with this many messages. */
async function databaseWith(stored: number) {
  const db = new ChatDatabase(`bench-${stored}`);
  const messages = new MessageRepository(db);
  const writer = new EventWriter(db, messages, new RoomRepository(db));
  for (let n = 0; n < stored; n += FEW) {
    await db.messages.bulkAdd(batchOf(FEW).map((message) => writer.toLocalMessage(message)));
  }
  writer.enableBatching();
  const write = async (batch: IncomingMessage[]) => {
    for (const message of batch) await writer.writeMessageBuffered(message);
    await writer.flushWriteBuffer();
  };
  const readNewest = async (size: number) => {
    for (let n = 0; n < size; n++) await messages.getMessages(`!${n % ROOMS}`, 50);
  };
  return { write, readNewest };
}

/** How many times longer the second function takes. They run alternately, so that other load on the machine slows both. */
async function ratio(few: () => Promise<unknown>, many: () => Promise<unknown>, turns: number): Promise<number> {
  const times = [0, 0];
  for (let turn = 0; turn < turns; turn++) {
    for (const [i, run] of [few, many].entries()) {
      const start = performance.now();
      await run();
      times[i] += performance.now() - start;
    }
  }
  return times[1] / times[0];
}

it("writing and reading messages, however many are stored", async (context) => {
  const [few, many] = [await databaseWith(FEW), await databaseWith(MANY)];
  const turns = 20;
  const batches = Array.from({ length: 2 * turns }, () => batchOf(WRITTEN / turns));
  const written = await ratio(
    () => few.write(batches.pop()!),
    () => many.write(batches.pop()!),
    turns,
  );
  withinBound(
    context,
    `writing ${WRITTEN} messages to a database with ${MANY} and with ${FEW}`,
    written,
    BOUND,
    "times",
  );
  const read = await ratio(
    () => few.readNewest(ROOMS),
    () => many.readNewest(ROOMS),
    turns,
  );
  withinBound(context, "reading the newest 50 messages of a room in the same databases", read, BOUND, "times");
  const longest = await longestTask(() => many.write(batchOf(WRITTEN)));
  withinBound(context, "longest task on the page while writing", longest, 50);
});
