import "fake-indexeddb/auto";
import { expect, it } from "vitest";
import { incoming, openTestDatabase, ROOM } from "./testSetup";

it("does not take messages for complete that a known gap separates from newer ones of the user", async () => {
  const { db, writer } = openTestDatabase();
  const { history } = writer;
  const own = [100, 110].map((timestamp) => incoming({ senderId: db.address, timestamp }));
  await writer.writeMessages([incoming({ timestamp: 10 }), ...own]);
  await db.rooms.update(ROOM, { joinedUpTo: undefined });
  await history.changeGaps(ROOM, () => [{ after: 10, before: 100, token: "older" }]);

  const [row] = await writer.messages.getMessages(ROOM, 1);
  await history.recordGap(ROOM, { start: 110, isFromBeginning: false, messages: [{ time: 110, row }] });
  expect(await history.rangeAround(ROOM, Infinity, true)).toMatchObject({ after: 99, hasGapBefore: true });
});

it("keeps a gap if the server refuses its token in two tabs at once", async () => {
  const { history } = openTestDatabase().writer;
  const gap = { after: 10, before: 100, token: "refused" };
  await history.changeGaps(ROOM, () => [gap]);
  for (let tab = 1; tab <= 2; tab++) await history.dropToken(ROOM, gap, false);
  expect(await history.gapBefore(ROOM)).toMatchObject({ after: 10, before: Infinity });
});
