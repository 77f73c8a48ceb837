import type { Page } from "playwright";
import { it } from "vitest";
import { openPage, useChromium } from "../../chromium";
import { newAccount, newGroups, readSettings } from "../../people";
import { withinBound } from "../measure";

const ROOMS = 300;
const RELOADS = 9;
/** The leanest messenger needs 0.44 s where an empty page needs 0.03 s. */
const BOUND = 15;

const SHOWN = "first row after ";

useChromium();

/** From the navigation to the frame that shows the first row of a list. */
async function medianTimeToRow(page: Page, url: string): Promise<number> {
  const times: number[] = [];
  for (let i = 0; i < RELOADS; i++) {
    await page.goto("about:blank");
    // asking the page would keep it from its work
    const shown = page.waitForEvent("console", (entry) => entry.text().startsWith(SHOWN));
    await page.goto(url);
    times.push(Number((await shown).text().slice(SHOWN.length)));
  }
  return times.sort((a, b) => a - b)[RELOADS >> 1];
}

it("the room list after a reload", async (context) => {
  const anna = await newAccount("Anna");
  const page = await openPage("#/login");
  await page.getByRole("textbox").fill(anna.phrase);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Anna Connected" }).waitFor();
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
  const emptyPage = new URL("empty-page", page.url()).href;
  const body = "<!doctype html><p role=listitem>Room</p>";
  await page.route(emptyPage, (route) => route.fulfill({ contentType: "text/html", body }));
  const empty = await medianTimeToRow(page, emptyPage);
  const first = await medianTimeToRow(page, new URL("#/chat", page.url()).href.replace("empty-page", ""));
  withinBound(
    context,
    `first row of ${ROOMS} rooms after a reload, against an empty page`,
    first / empty,
    BOUND,
    "times",
  );
});
