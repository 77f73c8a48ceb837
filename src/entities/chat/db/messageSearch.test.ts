import "fake-indexeddb/auto";
import { beforeEach, expect, test } from "vitest";
import type { IncomingMessage } from "./eventWriter";
import { readNewestFirst, searchMessages } from "./messageSearch";
import { incoming, openTestDatabase, PEER, ROOM, undecrypted } from "./testSetup";

const OTHER = "!other:test";
const ANNA = "PAnnaAnnaAnnaAnnaAnnaAnnaAnnaAnnas";

let { db, writer } = openTestDatabase();
beforeEach(() => void ({ db, writer } = openTestDatabase()));

const write = (roomId: string, messages: Partial<IncomingMessage>[]) =>
  writer.writeMessages(messages.map((message) => incoming({ roomId, ...message })));

async function all<T>(steps: AsyncIterable<T>): Promise<T[]> {
  const list: T[] = [];
  for await (const step of steps) list.push(step);
  return list;
}

async function find(query: string, lastInOther = 1000) {
  const rooms = [
    { id: OTHER, lastMessageAt: lastInOther },
    { id: ROOM, lastMessageAt: 1000 },
  ];
  const lists = await all(
    searchMessages({ db }, query, { rooms, resolveName: (id) => (id === ANNA ? "Annie" : undefined) }),
  );
  return lists.at(-1) ?? [];
}

test("each message is read exactly once, even if many have the same time", async () => {
  const times = [1, 2, ...Array.from({ length: 90 }, () => 3), 4, ...Array.from({ length: 40 }, (_, i) => 5 + i)];
  await write(
    ROOM,
    times.map((timestamp) => ({ timestamp })),
  );
  await write(OTHER, [{ timestamp: 3 }]);
  const rows = (await all(readNewestFirst(db, ROOM, 1))).flat();
  expect(rows.map(({ timestamp }) => timestamp)).toEqual(times.slice(1).toReversed());
  expect(new Set(rows.map(({ eventId }) => eventId)).size).toBe(rows.length);
});

test("the newest twenty matches of all rooms are found, whichever room was active last", async () => {
  await write(
    ROOM,
    Array.from({ length: 100 }, (_, i) => ({ content: "a boat", timestamp: 2 * i + 2 })),
  );
  await write(
    OTHER,
    Array.from({ length: 40 }, (_, i) => ({ content: "Boats!", timestamp: 2 * i + 101 })),
  );
  const times = (await find(" BOAT ", 179)).map(({ timestamp }) => timestamp);
  expect(times).toEqual([
    200, 198, 196, 194, 192, 190, 188, 186, 184, 182, 180, 179, 178, 177, 176, 175, 174, 173, 172, 171,
  ]);
});

test("a search with е also finds ё", async () => {
  await write(ROOM, [{ content: "Ёлка стоит" }, { content: "А где елка?" }, { content: "Йод" }]);
  expect(await find("елка")).toHaveLength(2);
  expect(await find("Ёлка")).toHaveLength(2);
});

test("only text that the bubbles show is found", async () => {
  const pollInfo = { question: "When?", options: [{ id: "opt-0", text: "On Friday" }], votes: {} };
  const file = { type: "application/pdf", size: 1, url: "mxc://a/b" };
  await write(ROOM, [
    { eventId: "$mention", content: `Ask @${ANNA}:Anna` },
    { eventId: "$deleted", content: "Ask nobody" },
    { eventId: "$poll", type: "poll", content: "When?", pollInfo },
    { eventId: "$file", type: "file", content: "plan.pdf", fileInfo: { ...file, name: "plan.pdf" } },
    {
      eventId: "$picture",
      type: "image",
      content: "IMG_1.jpg",
      fileInfo: { ...file, name: "IMG_1.jpg", caption: "Pier" },
    },
    { eventId: "$joined", type: "system", content: "Asker joined" },
  ]);
  await writer.writeMessage(undecrypted({ eventId: "$undecrypted" }));
  await writer.writeRedaction({ redactedEventId: "$deleted", roomId: ROOM });
  const ids = async (query: string) => (await find(query, 0)).map(({ id }) => id).join(" ");
  const expected = {
    ask: "$mention",
    annie: "$mention",
    [PEER]: "",
    annaanna: "",
    friday: "$poll",
    plan: "$file",
    img_1: "",
    pier: "$picture",
    encrypted: "",
    a: "",
  };
  for (const [query, found] of Object.entries(expected)) expect(await ids(query), query).toBe(found);
});
