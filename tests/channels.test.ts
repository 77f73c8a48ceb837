/** Reading channels on the built page. */
import type { Page, Route } from "playwright";
import { expect, test } from "vitest";
import { useChromium } from "./chromium";
import { control, newAccount, signIn } from "./people";
import { button } from "./steps";

useChromium();

const channel = (page: Page) => page.getByRole("listitem", { name: /^Harbour news/ });
const post = (page: Page, number: number) => page.getByRole("main").getByText(`Post ${number}`, { exact: true });

const isInSight = (page: Page, number: number) =>
  post(page, number).evaluate((text) => {
    const { top, bottom } = text.getBoundingClientRect();
    return top > 0 && bottom < innerHeight;
  });

test("scrolls through a channel by keyboard, retries a failed page, and restores the position", async () => {
  const [reader, author] = [await newAccount("Ida"), await newAccount("Harbour news")];
  const page = await signIn(reader);
  await control("publish", reader.address, "subscribe", { address: author.address });
  await control("writeMany", author.address, 35);
  await control("mine");
  await page.reload();

  await page.getByRole("tab", { name: "Channels" }).click();
  await page.getByRole("list", { name: "Channels" }).getByRole("listitem").focus();
  await page.keyboard.press("Enter");
  const feed = page.getByRole("region", { name: "Harbour news" });
  await expect.poll(() => isInSight(page, 35)).toBe(true);

  // only for this page: other tests use the same servers. Without an error code, the page would repeat the request by itself.
  const fail = (route: Route) => route.fulfill({ status: 500, json: { error: { code: -32000 } } });
  await page.route("**/rpc/getprofilefeed", fail, { times: 3 }); // both servers, one of them twice
  const retry = button(page, "Retry");
  // a request for older posts may have succeeded already
  await expect
    .poll(async () => {
      await page.keyboard.press("Home");
      return retry.isVisible();
    })
    .toBe(true);
  await retry.click();
  await retry.waitFor({ state: "detached" });
  await expect
    .poll(async () => {
      await feed.press("Home");
      return post(page, 1).isVisible();
    })
    .toBe(true);

  await post(page, 9).scrollIntoViewIfNeeded();
  await page.keyboard.press("Escape");
  await feed.waitFor({ state: "detached" });
  await channel(page).click();
  await expect.poll(() => isInSight(page, 9)).toBe(true);
  await button(page, "Return to latest").click();
  await post(page, 35).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Forward" }).click();
  const picker = page.getByRole("dialog", { name: "Forward to..." });
  await picker.waitFor();
  await page.keyboard.press("Escape");
  await picker.waitFor({ state: "detached" });
  await feed.waitFor();
  await page.keyboard.press("Escape");
  await feed.waitFor({ state: "detached" });
  // waits until the history is back at the tab: a pending step back would undo the reload
  await page.waitForFunction(() => history.state.steps.count === 1);

  // the stored list appears at the next start, even if the list can't be loaded
  await page.route("**/rpc/getsubscribeschannels", fail);
  await page.reload();
  await channel(page).waitFor();
});
