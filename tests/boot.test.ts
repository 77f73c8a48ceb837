import { gzipSync } from "node:zlib";
import { devices, type Page } from "playwright";
import { expect, test } from "vitest";
import { waitForToast, openPage, useChromium } from "./chromium";
import { newAccount, newGroup, readSettings, signIn } from "./people";
import { button, enterKey } from "./steps";

useChromium();

const address = `P${"a".repeat(33)}`;
const afterHash = (page: { url(): string }) => page.url().split("#")[1];

test("starts in the browser's language and colour scheme, without warnings", async () => {
  const log: string[] = [];
  const page = await openPage("", {
    locale: "ru-RU",
    colorScheme: "dark",
    prepare: async (fresh) => fresh.on("console", (entry) => log.push(`${entry.type()}: ${entry.text()}`)),
  });
  await page.waitForURL("**/#/welcome");
  await page.getByRole("link").first().waitFor();
  expect(await page.locator("html[lang=ru][theme=black]").count()).toBe(1);
  expect(log).toEqual([
    expect.stringMatching(/scripts done in \d+ms → auth/),
    expect.stringContaining("auth done in"),
    expect.stringContaining("App ready"),
  ]);
});

test.each([
  ["#/chat", "/welcome?redirect=/chat", {}],
  ["#/nowhere", "/welcome", {}],
  [`invite?ref=${address}`, "/welcome", { "merelin-chat-referral": address }],
  [`invite?ref=${address}).`, "/welcome", { "merelin-chat-referral": address }],
  ["invite?ref=somebody", "/welcome", {}],
  ["join/?room=!abc:server.example", "/welcome", { "merelin-chat-join-room": "!abc:server.example" }],
  ["#/join?room=!a:b.example&room=!c:d.example", "/welcome", {}],
])("a guest who opens %s", async (path, route, kept) => {
  const page = await openPage(path);
  await page.getByRole("link").first().waitFor();
  expect(afterHash(page)).toBe(route);
  const stored = await page.evaluate(() => ({ ...localStorage }));
  expect(Object.fromEntries(Object.entries(stored).filter(([key]) => key.startsWith("merelin-")))).toEqual(kept);
});

test("the drawing on the welcome page does not touch the language buttons when a phone shows the download banner", async () => {
  const page = await openPage("", { ...devices["Pixel 7"], viewport: { width: 360, height: 780 } });
  await button(page, "Download").waitFor();
  const { y, height } = (await page.locator(".languages").boundingBox())!;
  for (const bubble of await page.locator(".mine i:visible").all())
    expect((await bubble.boundingBox())!.y).toBeGreaterThanOrEqual(y + height);
});

test("a failed start shows the reason, and clearing the cache keeps accounts, drafts and unsent messages", async () => {
  const script = "**/legacy/btc17.js";
  const page = await openPage("#/login", { prepare: (fresh) => fresh.route(script, (route) => route.abort()) });
  await page.getByText("Failed to start Kavro Chat").waitFor();
  await page.getByText("Failed to load script ./legacy/btc17.js").waitFor();

  const stores = () =>
    page.evaluate(async () => ({
      databases: (await indexedDB.databases()).map(({ name }) => name).sort(),
      settings: Object.keys(localStorage).sort(),
    }));
  await page.evaluate(async () => {
    for (const name of ["merelin-chat-P1", "events:P1"])
      await new Promise((done) => (indexedDB.open(name).onsuccess = done));
    for (const name of ["activeAccount", "registration_pending", "tor_mode", "accent_color"])
      localStorage.setItem(`kavro-chat:${name}`, "null");
    for (const name of ["actions_v0", "merelin-chat:draft:P1:!a:b", "merelin-chat-users"])
      localStorage.setItem(name, "null");
  });
  await page.unroute(script);
  await button(page, "Clear cache & retry").click();
  await page.getByRole("link").first().waitFor();
  expect(await stores()).toEqual({
    databases: ["kavro-chat-vault", "merelin-chat-P1"],
    settings: [
      "actions_v0",
      ...["activeAccount", "home_server", "registration_pending", "tor_mode"].map((name) => `kavro-chat:${name}`),
      "merelin-chat:draft:P1:!a:b",
    ],
  });
});

test.each([
  ["is missing", null, "settings.js is missing"],
  ["has a syntax error", "globalThis.settings = {", "settings.js is missing or has a mistake"],
  ["has no settings", "globalThis.settings = {}", "no longer names a chat server"],
  ["has an unknown setting", "globalThis.settings = { matrixHots: 'chat.example' }", "“matrixHots”"],
])("sends nothing to another network's server when the settings file %s", async (_, body, reason) => {
  const page = await signIn(await newAccount(`Karla_${reason.length}`));
  const own = [new URL(page.url()).origin, (await readSettings()).matrixHost];
  const strangers: string[] = [];
  await page.route("**/settings.js", (route) => {
    // not earlier: the page before the reload may still send requests
    page.on("request", (request) => {
      if (/^https?:/.test(request.url()) && !own.includes(new URL(request.url()).origin)) strangers.push(request.url());
    });
    return body ? route.fulfill({ body, contentType: "text/javascript" }) : route.abort();
  });
  await page.reload();
  await page.getByText(reason).waitFor();
  await page.unroute("**/settings.js");
  expect(strangers).toEqual([]);
  await button(page, "Retry").click();
  await page.getByText("No conversations yet").waitFor();
});

test("a page whose script can't be loaded says so, and starts after a retry", async () => {
  const script = "**/assets/index-*.js";
  const page = await openPage("", {
    prepare: (fresh) => fresh.route(script, (route) => route.fulfill({ status: 404 })),
  });
  await page.getByText("Part of the app couldn't be loaded").waitFor();
  await page.unroute(script);
  await button(page, "Retry").click();
  await page.getByRole("link", { name: "Get Started" }).waitFor();
});

test("reloads after an update to get missing scripts, once the device is online", async () => {
  const page = await openPage();
  const login = page.getByRole("link", { name: "Get Started" });
  await login.waitFor();
  await page.context().setOffline(true);
  await login.click();
  await waitForToast(page, "Unable to reach the network");
  await page.context().setOffline(false);
  await login.click(); // browsers don't load a failed module again without a reload
  await page.getByRole("textbox").waitFor();
});

test("a component that failed to load in advance is loaded when the user opens it", async () => {
  const [code, home] = ["**/EmojiPicker*", /:\d+\/$/];
  const page = await signIn(await newAccount("Gundula"));
  for (const gone of [code, home]) await page.route(gone, (route) => route.abort());
  await button(page, "Settings").click();
  await button(page, "Appearance").click();
  await waitForToast(page, "Unable to reach the network");
  for (const gone of [code, home]) await page.unroute(gone);
  await button(page, "Edit").click();
  await button(page, "❤️").click();
  await page.getByPlaceholder("Search emoji").waitFor();
});

test("a panel opened while offline can be closed, and appears once the device is online", async () => {
  const code = "**/GroupCreationPanel*"; // else it would be loaded in advance while the page is idle
  const page = await signIn(await newAccount("Mona"), {
    prepare: (fresh) => fresh.route(code, (route) => route.abort()),
  });
  await page.context().setOffline(true);
  await button(page, "New group").click();
  await button(page, "Go back").click();
  await button(page, "New group").click();
  await page.unroute(code);
  await page.context().setOffline(false);
  await button(page, "Next").waitFor();
});

test("the account of an earlier version stays signed in, and its key moves to the vault", async () => {
  const privateKey = "07".repeat(32);
  const page = await openPage("invite");
  await page.evaluate(
    async (account) => {
      await new Promise((done) => (indexedDB.open("messages").onsuccess = done));
      localStorage.setItem("kavro-chat:auth", JSON.stringify(account));
      localStorage.setItem("chat_pinned_rooms", '["!a:b"]');
    },
    { address, privateKey },
  );
  await page.reload();
  await page.waitForURL("**/#/chat");
  const stored = await page.evaluate(() => ({ ...localStorage }));
  expect(stored).toMatchObject({
    "kavro-chat:activeAccount": `"${address}"`,
    [`chat_pinned_rooms:${address}`]: '["!a:b"]',
  });
  expect(stored).not.toHaveProperty("chat_pinned_rooms");
  expect(JSON.stringify(stored)).not.toContain(privateKey);
  await expect
    .poll(() => page.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name)))
    .not.toContain("messages");
});

test("sends messages left by an earlier version once their room is known", async () => {
  const lea = await newAccount("Lea");
  await signIn(lea);
  const [roomId] = await newGroup(await readSettings(), "Boats", lea);
  const gone = { id: "1", roomId: "!gone:server.example", content: "Left behind", timestamp: 1 };
  const page = await openPage("#/login"); // this device has no database of the account yet
  await page.evaluate(
    (text) => localStorage.setItem("merelin-chat:offline-queue", text),
    JSON.stringify([gone, { ...gone, roomId }]),
  );
  await enterKey(page, lea.phrase);
  await page.getByRole("listitem", { name: "Boats" }).getByText("Left behind").waitFor();
  const left = await page.evaluate(() => localStorage.getItem("merelin-chat:offline-queue"));
  expect(JSON.parse(left!)).toEqual([gone]);
});

/** The compressed size of the scripts that the page has loaded when a text appears, without those of the older client. */
async function loadedSize(page: Page, text: string): Promise<number> {
  // checked in the page itself, since it loads more scripts as soon as it is idle
  const atThatMoment = await page.waitForFunction(
    (wanted) =>
      document.body.innerText.includes(wanted) && performance.getEntriesByType("resource").map(({ name }) => name),
    text,
  );
  const loaded = (await atThatMoment.jsonValue()) as string[];
  const scripts = loaded.filter((url) => url.endsWith(".js") && !url.includes("/legacy/"));
  expect(scripts.length).toBeGreaterThan(2);
  const sizes = await Promise.all(
    [...new Set(scripts)].map(async (url) => gzipSync(new Uint8Array(await (await fetch(url)).arrayBuffer())).length),
  );
  return sizes.reduce((total, size) => total + size, 0);
}

test("loads less than 100 kB of scripts for a guest's first screen, and 500 kB until the chat is connected", async () => {
  const { phrase } = await newAccount("Lina");
  const page = await openPage();
  expect(await loadedSize(page, "Get Started")).toBeLessThan(100_000);
  await page.getByRole("link", { name: "Get Started" }).click();
  await enterKey(page, phrase);
  expect(await loadedSize(page, "Connected")).toBeLessThan(500_000);
});
