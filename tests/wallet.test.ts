/** Payments between users of the built page. */
import type { Page, Route } from "playwright";
import { expect, test } from "vitest";
import { useChromium } from "./chromium";
import { newAccount, readSettings, signIn } from "./people";
import { button, openChatWith, sendMessage } from "./steps";
import type { DevnetAccount } from "../devnet/accounts";

useChromium();

const cards = (page: Page) => page.getByRole("main").getByRole("listitem").filter({ hasText: "View transaction" });
const SENDING = "**/rpc/sendrawtransaction";

/** The balance on the chain, in units. */
async function balanceOf({ address }: DevnetAccount): Promise<number> {
  const [{ host, port, secure }] = (await readSettings()).proxies;
  const url = `http${secure === false ? "" : "s"}://${host}:${port}/rpc/txunspent`;
  const body = JSON.stringify({ method: "txunspent", parameters: [[address], 0] });
  const answer = await fetch(url, { method: "POST", body, headers: { "content-type": "application/json" } });
  const { data } = (await answer.json()) as { data: { amountSat: number }[] };
  return data.reduce((sum, { amountSat }) => sum + amountSat, 0);
}

/** Fills in a payment without sending it. Returns the total cost that the dialog shows, in units. */
async function prepare(page: Page, amount: string, note: string): Promise<number> {
  await button(page, "Send NUVOT").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("textbox", { name: "Amount" }).fill(amount);
  await dialog.getByRole("textbox", { name: "Message" }).fill(note);
  await dialog.getByRole("textbox", { name: "Amount" }).press("Enter");
  const total = await dialog.locator("dd").last().innerText();
  return Math.round(Number.parseFloat(total) * 1e8);
}

test('pressing "Send" in two tabs at the same time pays once, and a later payment is sent as usual', async () => {
  const accounts = [await newAccount("Rosalie"), await newAccount("Stefan")];
  const her = await signIn(accounts[0]);
  await openChatWith(her, "Stefan");
  await sendMessage(her, "Hello");
  const second = await her.context().newPage();
  await second.goto(her.url());
  await second.getByText("Stefan", { exact: true }).first().click();

  const before = await balanceOf(accounts[1]);
  const received = async () => (await balanceOf(accounts[1])) - before;
  const tabs = [her, second];
  for (const tab of tabs) await prepare(tab, "0.05", "");
  const send = (tab: Page) => button(tab, "Send 0.05 NUVOT");
  for (const tab of tabs) await expect.poll(() => send(tab).isEnabled()).toBe(true);
  let bothPressed = () => {};
  const pressing = new Promise<void>((resolve) => (bothPressed = resolve));
  await her.context().route(SENDING, async (route) => {
    await pressing; // both are pressed before the first payment ends
    await route.continue();
  });
  await Promise.all(tabs.map((tab) => send(tab).evaluate((element: HTMLElement) => element.click())));
  bothPressed();
  await expect.poll(received).toBe(0.05e8);
  await cards(her).waitFor(); // the next payment can't be filled in until this one is sent

  const third = await her.context().newPage(); // a reload could be undone by the step back with which the dialog closes
  await third.goto(her.url());
  await third.getByText("Stefan", { exact: true }).first().click();
  await prepare(third, "0.01", "");
  await button(third, "Send 0.01 NUVOT").click();
  await expect.poll(received).toBe(0.06e8);
});

test("each payment arrives once, costs the amount shown, and appears in the chat of both users", async () => {
  const accounts = [await newAccount("Ottilie"), await newAccount("Pavel")];
  const [her, him] = await Promise.all(accounts.map((account) => signIn(account)));
  const [hers, his] = await Promise.all(accounts.map(balanceOf));
  await openChatWith(her, "Pavel");
  await sendMessage(her, "Here is my half");
  await him.getByText("Ottilie", { exact: true }).first().click();
  await button(him, "Accept").click();

  const first = await prepare(her, "0,15", "For the boats");
  await button(her, "Send 0.15 NUVOT").dblclick();
  await cards(him).filter({ hasText: "For the boats" }).waitFor();
  await expect.poll(() => Promise.all(accounts.map(balanceOf))).toEqual([hers - first, his + 0.15e8]);

  // a node accepts the next payment, but the page is reloaded before the response
  let hasArrived = () => {};
  const arrival = new Promise<void>((resolve) => (hasArrived = resolve));
  const withholdResponse = async (route: Route) => {
    await route.fetch();
    hasArrived();
  };
  await her.route(SENDING, withholdResponse, { times: 2 }); // once for each proxy
  const second = await prepare(her, "0.05", "For the paddles");
  await button(her, "Send 0.05 NUVOT").click();
  await arrival;
  await her.reload();
  for (const page of [her, him]) await cards(page).filter({ hasText: "For the paddles" }).waitFor();
  await expect.poll(() => Promise.all(accounts.map(balanceOf))).toEqual([hers - first - second, his + 0.2e8]);
  expect([await cards(her).count(), await cards(him).count()]).toEqual([2, 2]);
});
