import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright";
import { it } from "vitest";
import { openPage, useChromium } from "../../chromium";
import { newAccount, newGroups, readSettings } from "../../people";
import { button, enterKey } from "../../steps";
import { medianOf, withinBound } from "../measure";

const ROOMS = 300;
const RELOADS = 9;
/** The ratio that the leanest web messenger reaches: 0.44 s, compared with 0.03 s for an empty page. */
const BOUND = 15;

const SHOWN = "first row after ";

useChromium();

/** Measures the time from the navigation to the frame that shows the first row of a list. */
async function timeToRow(page: Page, url: string): Promise<number> {
  await page.goto("about:blank");
  // the page reports the time itself, since polling would slow it down
  const shown = page.waitForEvent("console", (entry) => entry.text().startsWith(SHOWN));
  await page.goto(url);
  return Number((await shown).text().slice(SHOWN.length));
}

it("the room list after a reload", async (context) => {
  const anna = await newAccount("Anna");
  const page = await openPage("#/login");
  await enterKey(page, anna.phrase);
  await button(page, "Anna Connected").waitFor();
  const names = Array.from({ length: ROOMS }, (_, n) => `Room ${n}`);
  await newGroups(await readSettings(), names, anna);
  await page.getByRole("listitem").first().waitFor();
  await page.waitForTimeout(3000); // all rooms are stored by then

  await page.addInitScript((text) => {
    const look = () => {
      if (document.querySelector("[role=listitem]")) console.debug(`${text}${performance.now()}`);
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  }, SHOWN);
  // needs a server, since `page.route` would turn off the browser's cache and delay the messenger's files
  const server = createServer((_, response) => {
    response.setHeader("content-type", "text/html").end("<!doctype html><p role=listitem>Room</p>");
  }).listen(0, "localhost");
  await once(server, "listening");
  const emptyPage = `http://localhost:${(server.address() as AddressInfo).port}`;
  const chatPage = new URL("#/chat", page.url()).href;
  const [empty, first]: [number[], number[]] = [[], []];
  // alternately, so that other load on the machine slows both
  for (let i = 0; i < RELOADS; i++) {
    empty.push(await timeToRow(page, emptyPage));
    first.push(await timeToRow(page, chatPage));
  }
  server.close();
  withinBound(
    context,
    `first row of ${ROOMS} rooms after a reload, compared with an empty page`,
    medianOf(first) / medianOf(empty),
    BOUND,
    "times",
  );
});
