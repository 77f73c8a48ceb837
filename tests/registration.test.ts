/** Registration on the built page. Each test has a local network of its own, to control when blocks are mined. */
import { setTimeout as sleep } from "node:timers/promises";
import type { BrowserContext, Page, Route } from "playwright";
import { preview, type PreviewServer } from "vite";
import { afterEach, beforeEach, expect, test } from "vitest";
import { newPhrase } from "../devnet/accounts";
import { newProfile, waitForToast, useChromium } from "./chromium";
import { button, composer, enterKey } from "./steps";

let server: PreviewServer;
let site: string;
let isMining: boolean;
let isOver: boolean;
let mining: Promise<void>;
beforeEach(async () => {
  server = await preview({ preview: { port: 0 } });
  site = server.resolvedUrls!.local[0];
  await control("fixCaptcha", "RIGHT");
  await control("autoMine", false);
  isMining = true;
  isOver = false;
  mining = mine();
});
afterEach(async () => {
  isOver = true;
  await mining;
  await server.close();
});

useChromium(); // after the hooks above, so that each test's pages are closed before its network

async function mine(): Promise<void> {
  for (; !isOver; await sleep(300)) if (isMining) await control("mine");
}

async function control<T>(name: string, ...values: unknown[]): Promise<T> {
  const response = await fetch(new URL(`devnet/platform/${name}`, site), {
    method: "POST",
    body: JSON.stringify(values),
  });
  return response.json();
}

async function countSent(): Promise<number> {
  const calls = await control<{ call: string }[]>("calls");
  return calls.filter(({ call }) => call.startsWith("sendraw")).length;
}

const press = (page: Page, name: string) => button(page, name).click();
const nameField = (page: Page) => page.getByLabel("Display Name");
const words = (page: Page) => page.getByRole("listitem").allTextContents();

async function open(profile: BrowserContext, path = "#/register"): Promise<Page> {
  const page = await profile.newPage();
  await page.goto(new URL(path, site).href);
  return page;
}

async function closeAndReturn(page: Page): Promise<Page> {
  const profile = page.context();
  await page.close();
  return open(profile, "");
}

async function fillIn(page: Page, name: string): Promise<void> {
  await nameField(page).fill(name);
  await page.getByRole("checkbox").check({ force: true });
}

async function solveCaptcha(page: Page, answer = "right"): Promise<void> {
  await page.getByRole("img", { name: "Captcha" }).waitFor();
  await page.getByRole("textbox").fill(answer);
  await press(page, "Submit");
}

async function complete(page: Page): Promise<void> {
  await page.getByRole("checkbox").check({ force: true });
  await press(page, "Complete Registration");
}

/** Fills in all steps of the registration. The controls must be set before. */
async function register(name: string): Promise<Page> {
  const page = await open(await newProfile());
  await fillIn(page, name);
  await press(page, "Continue");
  await solveCaptcha(page);
  await complete(page);
  return page;
}

test("a registration continues after the page was closed at any step, and opens the chat of the invitation", async () => {
  const { address } = await control<{ address: string }>("createAccount", { name: "Iver" });
  await control("delay", "getuseraddress", 6000, 2); // a slow name check must not block the form
  let page = await open(await newProfile(), `invite/?ref=${address}`);
  await page.getByRole("link", { name: "Create Account" }).click();
  await fillIn(page, "Nora");
  await page.getByLabel("About").fill("I'm new here");
  await page.locator("input[type=file]").setInputFiles("public/kavro-icon.png");
  await press(page, "Continue");
  await page.getByRole("img", { name: "Captcha" }).waitFor();

  page = await closeAndReturn(page);
  await page.getByRole("link", { name: "Create Account" }).click();
  await solveCaptcha(page, "wrong");
  await page.getByText("Incorrect captcha").waitFor();
  await press(page, "Go back");
  expect(await nameField(page).inputValue()).toBe("Nora");
  expect(await page.getByLabel("About").inputValue()).toBe("I'm new here");
  expect(await page.locator(".avatar img").getAttribute("src")).toMatch(/\/i\/\w+$/);
  await press(page, "Continue");
  await solveCaptcha(page);
  await page.getByText("Write down these 12 words").waitFor();
  const phrase = await words(page);
  expect(phrase).toHaveLength(12);
  expect(await page.getByRole("link", { name: "Sign In" }).count(), "the chain doesn't know these words yet").toBe(0);

  page = await closeAndReturn(page);
  await page.getByRole("link", { name: "Create Account" }).click();
  await page.getByText("Write down these 12 words").waitFor();
  expect(await words(page)).toEqual(phrase);
  await control("fail", "txunspent", {}, 1000); // the coins don't arrive
  await complete(page);
  await page.locator(":focus", { hasText: "Preparing account" }).waitFor(); // so that a screen reader reads it

  page = await closeAndReturn(page);
  await page.getByText("Preparing account").waitFor();
  isMining = false;
  await control("clearFaults");
  await page.getByText("Registering on the blockchain").waitFor();
  // if the page closed while sending, the next one would wait for two minutes
  await page.waitForFunction(() => localStorage["kavro-chat:registration_phase"] === '"confirming"');
  await expect.poll(countSent, { message: "once for each proxy" }).toBe(2);

  page = await closeAndReturn(page);
  await page.getByText("Registering on the blockchain").waitFor();
  const success = waitForToast(page, "Account successfully created!");
  isMining = true;
  await success;
  await button(page, "Nora Connected").waitFor();
  await composer(page).waitFor();
  expect(await page.getByText("no encryption keys").count()).toBe(0);
  expect(await countSent(), "nothing more after the reload").toBe(2);
});

test("asks for another name when the chain rejects it, also after a reload", async () => {
  await control("fail", "sendrawtransactionwithmessage", { error: 18 }, 2);
  const page = await register("Olga");
  await page.getByText("The chosen display name was rejected").waitFor();
  await page.reload();
  await nameField(page).fill("not allowed");
  await press(page, "Back to name entry");
  await page.getByText("Name can only contain").waitFor();

  await press(page, "Cancel registration");
  expect(await words(page)).toHaveLength(12); // the last chance to save them
  await press(page, "Keep waiting");
  await nameField(page).fill("Olga_2");
  await press(page, "Back to name entry");
  await button(page, "Olga_2 Connected").waitFor();
});

test("explains each reason why coins were refused, allows a retry, and copes with a lost response", async () => {
  await control("fail", "free/balance", { error: "iplimit" });
  const page = await register("Piet");
  await page.getByText("Too many accounts were created from your network").waitFor();
  await control("fail", "free/balance", { error: "captcha" });
  await solveCaptcha(page); // of another proxy
  await complete(page);
  await page.getByText("The captcha has expired").waitFor();
  await solveCaptcha(page);

  isMining = false; // so that the account has no coins yet
  await page.route("**/free/balance", async (route) => {
    await route.fetch();
    await route.abort();
  });
  await complete(page);
  await page.getByText("Unable to reach the network").waitFor();
  await page.unroute("**/free/balance");
  await control("mine");
  isMining = true;
  await press(page, "Try Again");
  await button(page, "Piet Connected").waitFor();
});

test("requests coins from another proxy when the first one doesn't send them, also after a reload", async () => {
  const page = await open(await newProfile());
  const proxies: string[] = [];
  await page.route("**/free/balance", async (route) => {
    if (proxies.push(new URL(route.request().url()).host) > 1) return route.continue();
    const headers = { "access-control-allow-origin": "*" };
    await route.fulfill({ headers, json: { data: { txid: "a".repeat(64) } } });
  });
  await fillIn(page, "Tess");
  await press(page, "Continue");
  await solveCaptcha(page);
  await complete(page);
  await page.getByText("Preparing account").waitFor();
  await page.evaluate(() => {
    const key = "kavro-chat:registration_profile";
    const profile = JSON.parse(localStorage[key]);
    localStorage[key] = JSON.stringify({ ...profile, promisedAt: profile.promisedAt - 130_000 });
  });
  await page.reload();
  await page.getByText("The first coins haven't come").waitFor();
  await solveCaptcha(page);
  await button(page, "Tess Connected").waitFor();
  expect(new Set(proxies).size).toBe(2);
});

test("cancelling a registration removes all its data, and the user can start again at once", async () => {
  await control("fail", "sendrawtransactionwithmessage", { error: 18 }, 2);
  const page = await register("Rosa");
  await press(page, "Cancel registration");
  const phrase = await words(page);
  await page.getByRole("dialog").getByRole("button", { name: "Cancel registration" }).click();
  await page.getByLabel("About").waitFor(); // the form again, and empty
  expect(await nameField(page).inputValue()).toBe("");
  await fillIn(page, "Rosa");
  await press(page, "Continue");
  await solveCaptcha(page);
  await page.getByText("Write down these 12 words").waitFor();
  expect(await words(page)).not.toEqual(phrase);
  await complete(page);
  await button(page, "Rosa Connected").waitFor();
});

test("two tabs register different accounts, also after a reload, and a failed picture upload can be skipped", async () => {
  const profile = await newProfile();
  const uploads: Route[] = [];
  await profile.route("**/up", (route) => void uploads.push(route));
  const tabs = [await open(profile), await open(profile)];
  const phrases: string[][] = [];
  for (const [i, page] of tabs.entries()) {
    await fillIn(page, `Sam_${i}`);
    await page.locator("input[type=file]").setInputFiles("public/kavro-icon.png");
    await press(page, "Continue");
    await expect.poll(() => uploads.length).toBe(i + 1);
    await uploads[i].fulfill({ status: 400 });
    await page.getByText("Failed to upload avatar").waitFor();
    await press(page, "Continue");
    await solveCaptcha(page);
    await page.getByText("Write down these 12 words").waitFor();
    phrases.push(await words(page));
  }
  expect(phrases[0]).not.toEqual(phrases[1]);
  for (const [i, page] of tabs.entries()) {
    await page.reload();
    await page.getByText("Write down these 12 words").waitFor();
    expect(await words(page)).toEqual(phrases[i]);
  }
});

test("another tab can use its account while a new one waits for the chain, also after a reload", async () => {
  const page = await open(await newProfile());
  await fillIn(page, "Dora");
  await press(page, "Continue");
  await solveCaptcha(page);
  const secret = newPhrase();
  await control("createAccount", { secret, name: "Clara" });
  const { address } = await control<{ address: string }>("createAccount", { name: "Felix" });
  const other = await open(page.context(), "#/login");
  await enterKey(other, secret);
  const clara = button(other, "Clara Connected");
  await clara.waitFor();

  await control("fail", "txunspent", {}, 1000);
  await complete(page);
  await page.getByText("Preparing account").waitFor();
  await sleep(1000); // until a block has the coins
  isMining = false;
  await control("clearFaults");
  await page.getByText("Registering on the blockchain").waitFor();
  await other.reload();
  await clara.waitFor();
  await other.evaluate((one) => void (location.hash = `#/invite?ref=${one}`), address);
  await button(other, "Open chat").click();
  await composer(other).waitFor();
  await sleep(4000); // meanwhile, the poll checks the registration
  expect(await page.getByText("Registering on the blockchain").count()).toBe(1);
  expect(await clara.count()).toBe(1);
  isMining = true;
  await button(page, "Dora Connected").waitFor();
});
