import { it } from "vitest";
import { accountWith } from "./account";
import { longestTask, withinBound } from "./measure";
import { processorTime } from "./processorTime";

const FEW = 100;
const MANY = 2000;
const EVENTS = 200;

it("the room list", async (context) => {
  const few = await accountWith(FEW);
  await few.firstList();
  await few.receive(EVENTS);
  const timeAmongFew = await few.receive(EVENTS);
  await few.end();

  const many = await accountWith(MANY);
  let work = 0;
  const longest = await longestTask(async () => (work = await processorTime(() => many.firstList())));
  withinBound(context, `processor time for the first list of ${MANY} rooms`, work, 2000);
  withinBound(context, "longest task for the first list", longest, 50);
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
