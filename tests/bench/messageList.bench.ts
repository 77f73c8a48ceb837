import "#app/style.css";
import "#shared/lib/loading/polyfills";
import "../texts";
import { expect, it } from "vitest";
import { MINUTE, openMessageList } from "#features/messages/list/testList";
import { medianTime, withinBound } from "./measure";

const MESSAGES = 10_000;
const SCROLLED = 400;
const LONG_FRAME = 32;

const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
const scroller = () => document.querySelector("[role=log]:not(.hidden)");

it("the message list", async (context) => {
  const { chat, fill, end } = openMessageList();
  const rooms = ["!one", "!two"];
  for (const room of rooms) await fill(room, MESSAGES, Date.now() - MESSAGES * MINUTE);

  let turn = 0;
  const open = async () => {
    const room = rooms[turn++ % 2];
    chat.setActiveRoom(room);
    while (!scroller()?.querySelector(`[data-message-id="$${room}${MESSAGES}"]`)) await frame();
    await frame();
  };
  await open();
  withinBound(
    context,
    "from the click on a room until its last messages are rendered",
    await medianTime(open, 20),
    100,
  );

  const frames: number[] = [];
  let mostRows = 0;
  let last = await frame();
  while (chat.timeline.hasOlder || scroller()!.scrollTop > 0) {
    scroller()!.scrollTop -= SCROLLED;
    const now = await frame();
    frames.push(now - last);
    last = now;
    mostRows = Math.max(mostRows, scroller()!.querySelectorAll("li").length);
  }
  const long = frames.filter((time) => time > LONG_FRAME);
  const share = (100 * long.length) / frames.length;
  withinBound(context, `frames above ${LONG_FRAME} ms while scrolling through ${MESSAGES} messages`, share, 5, "%");
  withinBound(context, "longest frame", Math.max(...frames), 100);
  withinBound(context, "most rows in the document while scrolling", mostRows, 320, "");
  expect(frames.length).toBeGreaterThan(1000);
  await end();
});
