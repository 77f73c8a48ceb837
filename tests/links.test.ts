/** Links from other sites to invitations and groups. */
import type { Page } from "playwright";
import { expect, inject, test } from "vitest";
import { waitForToast, openPage, useChromium } from "./chromium";
import { startChat, newAccount, readSettings, signIn, signInElsewhere } from "./people";
import { button, chooseChatAction, composer, enterKey, messageWith, sendMessage } from "./steps";

useChromium();

test("an invitation link reveals the user only after a confirmation, and doesn't unblock anybody", async () => {
  const [emma, felix] = await Promise.all(["Emma", "Felix"].map(newAccount));
  const revealing: string[] = [];
  const page = await openPage(`invite?ref=${felix.address}`, {
    prepare: async (page) =>
      page.on("request", (request) => {
        const { pathname } = new URL(request.url());
        if (/_matrix.*(createRoom|join|invite|ignored_user_list)\b/.test(pathname)) revealing.push(pathname);
      }),
  });
  const dialog = (text: string) => page.getByRole("dialog").filter({ hasText: text });
  await page.getByRole("link", { name: "Get Started" }).click();
  await enterKey(page, emma.privateKey);
  const yes = dialog("Felix").getByRole("button", { name: "Open chat" });
  await yes.waitFor();
  expect(revealing).toEqual([]);
  await Promise.all([waitForToast(page, "Invite accepted"), yes.click()]);

  // the link must not count as a step back, which would close the chat or the dialog
  await page.goto(`${page.url().split("#")[0]}#/join?room=!nobody:localhost`); // as if typed into the address bar
  await dialog("Private room").getByRole("button", { name: "Cancel" }).click();
  await composer(page).waitFor();

  // the link opens the chat even if a page of the settings is open
  await button(page, /^Settings/).click();
  await button(page, "Appearance").click();
  await page.getByRole("heading", { name: "Appearance" }).waitFor();
  await page.evaluate((address) => void (location.hash = `#/invite?ref=${address}`), felix.address);
  await composer(page).waitFor();

  await chooseChatAction(page, "Block user");
  await dialog("Block").getByRole("button", { name: "Block user" }).click();
  await composer(page).waitFor({ state: "detached" });
  revealing.length = 0;
  // until the delayed sync, the client doesn't know of the block
  await page.route(/\/sync\?/, async (route) => {
    await page.waitForTimeout(3000);
    await route.continue();
  });
  await page.goto(new URL(`invite/?ref=${felix.address}`, page.url()).href); // as if followed on another site
  await dialog("You have blocked").getByRole("button", { name: "Close" }).click();
  await page.unrouteAll({ behavior: "ignoreErrors" });
  await dialog("You have blocked").waitFor({ state: "detached" });
  expect(revealing).toEqual([]);
  expect(page.url()).toMatch(/#\/chat$/);
  expect(await page.evaluate(() => localStorage.getItem("merelin-chat-referral"))).toBeNull();
});

test("a link to a public group warns that its messages are not encrypted, before the user joins", async () => {
  const [gro, elin] = await Promise.all(["Gro", "Elin"].map(newAccount));
  await signIn(gro); // creates her account on the home server
  const page = await signIn(elin);
  const elsewhere = await signInElsewhere(await readSettings(), gro);
  const { room_id } = await elsewhere("POST", "createRoom", { name: "Open stage", preset: "public_chat" });
  await page.goto(new URL(`join/?room=${encodeURIComponent(room_id)}`, page.url()).href);
  const dialog = page.getByRole("dialog").filter({ hasText: "Open stage" });
  await dialog.getByText("Messages in this room are not encrypted").waitFor();
});

test("each link asks in its own tab, even if another tab is ready earlier", async () => {
  const [rosa, ...others] = await Promise.all(["Rosa", "Sigrid", "Tove"].map(newAccount));
  const first = await signIn(rosa);
  const open = async ({ address }: { address: string }) => {
    const tab = await first.context().newPage();
    await tab.goto(new URL(`invite/?ref=${address}`, first.url()).href);
    return tab;
  };
  const tabs = await Promise.all(others.map(open));
  const devtools = await first.context().newCDPSession(first);
  for (const offline of [true, false]) {
    const speed = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
    await devtools.send("Network.emulateNetworkConditions", { offline, ...speed }); // the first tab reconnects
    await first.waitForTimeout(500);
  }
  for (const [i, name] of ["Sigrid", "Tove"].entries())
    await tabs[i].getByRole("dialog").filter({ hasText: name }).waitFor();
  expect(await first.getByRole("dialog").count()).toBe(0);
});

test("a link works soon after scripts failed to load in advance", async () => {
  const [ursel, wenke] = await Promise.all(["Ursel", "Wenke"].map(newAccount));
  const first = await signIn(ursel);
  const tab = await first.context().newPage();
  await tab.route(/\/legacy\//, (route) => route.abort(), { times: 9 });
  await tab.goto(new URL(`invite/?ref=${wenke.address}`, first.url()).href);
  await tab.getByRole("dialog").filter({ hasText: "Wenke" }).waitFor({ timeout: 60_000 });
});

test("a link into a known chat sends no read receipt before the user does anything", async () => {
  const [nora, otto] = await Promise.all(["Nora", "Otto"].map(newAccount));
  // Playwright's calls would count as user activation
  const prepare = (page: Page) =>
    page.addInitScript(() => Object.defineProperty(navigator, "userActivation", { value: { hasBeenActive: false } }));
  const [hers, his] = [await signIn(nora, { prepare }), await signIn(otto)];
  await startChat([hers, "Nora"], [his, "Otto"]);
  await hers.goto("about:blank");
  const sending = his.waitForRequest(/\/rooms\/[^/]+\/send\//);
  await sendMessage(his, "Is it you?");
  const message = his.getByRole("main").getByRole("listitem").filter({ hasText: "Is it you?" });
  await message.getByRole("img", { name: "Sent" }).waitFor({ timeout: 20_000 });

  // a public room no longer counts as the chat of the two
  const [room] = /rooms\/[^/]+/.exec((await sending).url())!;
  const elsewhere = await signInElsewhere(await readSettings(), otto);
  await elsewhere("PUT", `${room}/state/m.room.join_rules/`, { join_rule: "public" });

  await hers.goto(new URL(`invite/?ref=${otto.address}`, inject("page")).href);
  await messageWith(hers, "Is it you?").waitFor();
  await hers.waitForTimeout(5000); // a receipt would be sent within three seconds
  expect(await message.getByRole("img", { name: "Sent" }).count()).toBe(1);
  await hers.mouse.move(99, 99);
  await message.getByRole("img", { name: "Read" }).waitFor();
});
