/** What links from outside open, for somebody who is signed in. */
import type { Page } from "playwright";
import { expect, inject, test } from "vitest";
import { notice, openPage, useChromium } from "./chromium";
import { meet, newAccount, readSettings, signIn, signInElsewhere } from "./people";
import { button, chooseForChat, composer, enterKey, said, say } from "./steps";

useChromium();

test("an invitation asks before somebody new learns who has come, and lifts no block", async () => {
  const [emma, felix] = await Promise.all(["Emma", "Felix"].map(newAccount));
  const telling: string[] = [];
  const page = await openPage(`invite?ref=${felix.address}`, {
    prepare: async (page) =>
      page.on("request", (request) => {
        const { pathname } = new URL(request.url());
        if (/_matrix.*(createRoom|join|invite|ignored_user_list)\b/.test(pathname)) telling.push(pathname);
      }),
  });
  const dialog = (text: string) => page.getByRole("dialog").filter({ hasText: text });
  await page.getByRole("link", { name: "Get Started" }).click();
  await enterKey(page, emma.privateKey);
  const yes = dialog("Felix").getByRole("button", { name: "Open chat" });
  await yes.waitFor();
  expect(telling).toEqual([]);
  await Promise.all([notice(page, "Invite accepted"), yes.click()]);

  // the link is no step back, which would close that chat or the question
  await page.goto(`${page.url().split("#")[0]}#/join?room=!nobody:localhost`); // as from the address bar
  await dialog("Private room").getByRole("button", { name: "Cancel" }).click();
  await composer(page).waitFor();

  // who asks for a chat sees it, also when a page of the settings stands in its place
  await button(page, /^Settings/).click();
  await button(page, "Appearance").click();
  await page.getByRole("heading", { name: "Appearance" }).waitFor();
  await page.evaluate((address) => void (location.hash = `#/invite?ref=${address}`), felix.address);
  await composer(page).waitFor();

  await chooseForChat(page, "Block user");
  await dialog("Block").getByRole("button", { name: "Block user" }).click();
  await composer(page).waitFor({ state: "detached" });
  telling.length = 0;
  // what the client has stored doesn't know of the block yet
  await page.route(/\/sync\?/, async (route) => {
    await page.waitForTimeout(3000);
    await route.continue();
  });
  await page.goto(new URL(`invite/?ref=${felix.address}`, page.url()).href); // as another site sends the browser
  await dialog("You have blocked").getByRole("button", { name: "Close" }).click();
  await page.unrouteAll({ behavior: "ignoreErrors" });
  await dialog("You have blocked").waitFor({ state: "detached" });
  expect(telling).toEqual([]);
  expect(page.url()).toMatch(/#\/chat$/);
  expect(await page.evaluate(() => localStorage.getItem("merelin-chat-referral"))).toBeNull();
});

test("whoever follows a link to an open group reads that nothing is encrypted there, before joining", async () => {
  const [gro, elin] = await Promise.all(["Gro", "Elin"].map(newAccount));
  await signIn(gro); // the server knows who has signed in
  const page = await signIn(elin);
  const elsewhere = await signInElsewhere(await readSettings(), gro);
  const { room_id } = await elsewhere("POST", "createRoom", { name: "Open stage", preset: "public_chat" });
  await page.goto(new URL(`join/?room=${encodeURIComponent(room_id)}`, page.url()).href);
  const dialog = page.getByRole("dialog").filter({ hasText: "Open stage" });
  await dialog.getByText("Messages in this room are not encrypted").waitFor();
});

test("each link asks in the tab that it has opened, though another one is ready before", async () => {
  const [rosa, ...others] = await Promise.all(["Rosa", "Sigrid", "Tove"].map(newAccount));
  const first = await signIn(rosa);
  const open = async ({ address }: { address: string }) => {
    const tab = await first.context().newPage();
    await tab.goto(new URL(`invite/?ref=${address}`, first.url()).href);
    return tab;
  };
  const tabs = await Promise.all(others.map(open));
  const line = await first.context().newCDPSession(first);
  for (const offline of [true, false]) {
    const speed = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
    await line.send("Network.emulateNetworkConditions", { offline, ...speed }); // the first tab connects anew
    await first.waitForTimeout(500);
  }
  for (const [i, name] of ["Sigrid", "Tove"].entries())
    await tabs[i].getByRole("dialog").filter({ hasText: name }).waitFor();
  expect(await first.getByRole("dialog").count()).toBe(0);
});

test("a link asks soon, though the network was gone while the page's scripts were sent for ahead", async () => {
  const [ursel, wenke] = await Promise.all(["Ursel", "Wenke"].map(newAccount));
  const first = await signIn(ursel);
  const tab = await first.context().newPage();
  await tab.route(/\/legacy\//, (route) => route.abort(), { times: 9 });
  await tab.goto(new URL(`invite/?ref=${wenke.address}`, first.url()).href);
  await tab.getByRole("dialog").filter({ hasText: "Wenke" }).waitFor({ timeout: 60_000 });
});

test("nobody learns who has come by a page that leads the browser into an open chat", async () => {
  const [nora, otto] = await Promise.all(["Nora", "Otto"].map(newAccount));
  // what a test calls would count as somebody's touch
  const prepare = (page: Page) =>
    page.addInitScript(() => Object.defineProperty(navigator, "userActivation", { value: { hasBeenActive: false } }));
  const [hers, his] = [await signIn(nora, { prepare }), await signIn(otto)];
  await meet([hers, "Nora"], [his, "Otto"]);
  await hers.goto("about:blank");
  const sending = his.waitForRequest(/\/rooms\/[^/]+\/send\//);
  await say(his, "Is it you?");
  const message = his.getByRole("main").getByRole("listitem").filter({ hasText: "Is it you?" });
  await message.getByRole("img", { name: "Sent" }).waitFor({ timeout: 20_000 });

  // others may enter by now: no room that would be found for the two
  const [room] = /rooms\/[^/]+/.exec((await sending).url())!;
  const elsewhere = await signInElsewhere(await readSettings(), otto);
  await elsewhere("PUT", `${room}/state/m.room.join_rules/`, { join_rule: "public" });

  await hers.goto(new URL(`invite/?ref=${otto.address}`, inject("page")).href);
  await said(hers, "Is it you?").waitFor();
  await hers.waitForTimeout(5000); // it would be told after three seconds at the latest
  expect(await message.getByRole("img", { name: "Sent" }).count()).toBe(1);
  await hers.mouse.move(99, 99);
  await message.getByRole("img", { name: "Read" }).waitFor();
});
