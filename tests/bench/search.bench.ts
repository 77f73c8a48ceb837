import { it } from "vitest";
import { effectScope, nextTick } from "vue";
import { searchMessages } from "#entities/chat/db/index";
import { openMessageList } from "#features/messages/list/testList";
import { useRoomSearch } from "#features/search/room/useRoomSearch";
import { longestTask, medianOf, medianTime, withinBound } from "./measure";

const FEW = 2000;
const MANY = 100_000;
const BOUND = 1.3;
const ROOMS = 20;
const TURNS = 15;

const until = async (isSo: () => boolean) => {
  while (!isSo()) await new Promise((resolve) => setTimeout(resolve));
};

/** How many times longer the second function takes. They run alternately, so that other load on the machine slows both. */
async function ratio(few: () => Promise<unknown>, many: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  await few();
  await many();
  for (let turn = 0; turn < TURNS; turn++) times.push((await medianTime(many, 3)) / (await medianTime(few, 3)));
  return medianOf(times);
}

it("searching a conversation", async (context) => {
  const { fill, end } = openMessageList();
  await fill("!few", FEW, 1e12);
  await fill("!many", MANY, 1e12);
  const begin = (roomId: string, query: string) => {
    const scope = effectScope();
    const search = scope.run(() => useRoomSearch(roomId, () => {}))!;
    search.query.value = query;
    return { search, stop: () => scope.stop() };
  };

  async function firstHits(roomId: string): Promise<void> {
    const { search, stop } = begin(roomId, "words that");
    await until(() => search.hits.value.length > 0);
    stop();
  }
  const first = await ratio(
    () => firstHits("!few"),
    () => firstHits("!many"),
  );
  withinBound(context, `first results among ${MANY} messages and among ${FEW}`, first, BOUND, "times");

  const start = performance.now();
  const { search, stop } = begin("!many", "message");
  const longest = await longestTask(() => until(() => search.hits.value.length === MANY));
  const reading = performance.now() - start;
  withinBound(context, `longest task while all messages are searched (${Math.round(reading)} ms)`, longest, 50);
  const queries = ["message 1", "message 12", "message 123", "message 1234", "message 12345"];
  const letter = await medianTime(() => {
    search.query.value = queries.shift()!;
    return nextTick();
  });
  withinBound(context, "one more letter, as a share of that time", (100 * letter) / reading, 2, "%");
  stop();
  await end();
});

it("searching all conversations for a common word", async (context) => {
  const { kit, fill, end } = openMessageList();
  for (let n = 0; n < ROOMS; n++) {
    await fill(`!few${n}`, FEW / ROOMS, 1e12 + n);
    await fill(`!many${n}`, (2 * MANY) / ROOMS, 1e12 + n);
  }
  async function search(name: string, count: number): Promise<void> {
    const lastMessageAt = 1e12 + (count / ROOMS) * 60_000 + ROOMS;
    const rooms = Array.from({ length: ROOMS }, (_, n) => ({ id: `!${name}${n}`, lastMessageAt }));
    for await (const found of searchMessages(kit, "words", { rooms })) void found;
  }
  const longer = await ratio(
    () => search("few", FEW),
    () => search("many", 2 * MANY),
  );
  withinBound(context, `the newest results among ${2 * MANY} messages and among ${FEW}`, longer, BOUND, "times");
  await end();
});
