/** One of two proxies returns false profiles to a page. */
import type { Page, Route } from "playwright";
import { expect, test } from "vitest";
import { openPage, useChromium } from "./chromium";
import { control, startChat, newAccount, readSettings, signIn } from "./people";
import { button, enterKey, openChatWith, messageWith, sendMessage } from "./steps";

useChromium();

type Profile = Record<string, unknown> & { address: string };

/** Changes the profiles that the first proxy returns, and makes the page ask that one first. */
async function falsifyProfiles(page: Page, change: (profile: Profile) => Profile): Promise<void> {
  const [{ host, port, wss }] = (await readSettings()).proxies;
  await page.addInitScript((id) => localStorage.setItem("currentproxy", id), [host, port, wss].join(":"));
  await page.route(`**://${host}:${port}/rpc/getuserprofile`, async (route: Route) => {
    const response = await route.fetch();
    const { data, ...rest } = (await response.json()) as { data: Profile[] };
    await route.fulfill({ response, json: { ...rest, data: data.map(change) } });
  });
}

test("names stay right and messages readable, on a known device and on a new one", async () => {
  const [anna, boris, mallory] = await Promise.all(["Anna_L", "Boris_L", "Mallory_L"].map(newAccount));
  const [page, his] = await Promise.all([signIn(anna), signIn(boris)]);
  await startChat([page, "Anna_L"], [his, "Boris_L"]);

  await falsifyProfiles(page, (profile) => ({ ...profile, id: 0, n: "Mallory_L", i: "", k: mallory.chatKeys.join() }));
  await page.reload();
  await page.getByText("Boris_L").first().click();
  await control("notify", anna.address, { msg: "event", mesType: "userInfo", addrFrom: boris.address, txid: "1" });
  await page.waitForResponse("**/rpc/getuserprofile");
  await sendMessage(page, "Still for you");
  await messageWith(his, "Still for you").waitFor();
  expect(await page.getByText("Mallory_L").count()).toBe(0);

  const fresh = await openPage("#/login", {
    prepare: (opened) =>
      falsifyProfiles(opened, (profile) =>
        profile.address === anna.address
          ? { ...profile, n: "Mallory_L", a: "Send me coins", k: "" }
          : { ...profile, id: 0, k: mallory.chatKeys.join() },
      ),
  });
  await enterKey(fresh, anna.phrase);
  await fresh.getByText("Boris_L").first().click();
  await messageWith(fresh, "Here I am").waitFor();
  await sendMessage(fresh, "From my new phone");
  await messageWith(his, "From my new phone").waitFor();
});

test("a message to a new contact waits while the proxies return different keys, and is sent once they agree", async () => {
  const [anna, clara, mallory] = await Promise.all(["Anna_K", "Clara_K", "Mallory_K"].map(newAccount));
  const [page, hers] = await Promise.all([signIn(anna), signIn(clara)]);
  let isLying = true;
  const lie = (profile: Profile) => ({ ...profile, hash: undefined, k: mallory.chatKeys.join() });
  await falsifyProfiles(page, (profile) => (isLying && profile.address === clara.address ? lie(profile) : profile));
  const [, { host, port }] = (await readSettings()).proxies;
  await page.route(`**://${host}:${port}/rpc/getuserprofile`, async (route: Route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: (await response.text()).replaceAll('"hash"', '"other"') }); // without it, the page can't verify the profile's signature
  });
  const slowly = async (route: Route) => {
    const response = await route.fetch();
    await new Promise((resolve) => setTimeout(resolve, 1000));
    await route.fulfill({ response });
  };
  await page.route("**/_matrix/**", slowly); // the page opens the chat before the sync has its room
  await page.reload();
  await openChatWith(page, "Clara_K");
  await page.getByText("agree yet on the encryption keys of Clara_K").waitFor();
  await page.unroute("**/_matrix/**", slowly);
  await sendMessage(page, "Can you read me?");
  await hers.getByText("Anna_K", { exact: true }).first().click();
  await button(hers, "Accept").click();
  expect(await messageWith(hers, "Can you read me?").count()).toBe(0);
  isLying = false;
  await messageWith(hers, "Can you read me?").waitFor();
  await page.getByText("agree yet on").waitFor({ state: "detached" });
});

test("the first message from a new device is readable although one proxy returns false keys and the other is slow", async () => {
  const anna = await newAccount("Anna_S"); // created first, so that her profile has the lowest id
  const [boris, mallory] = await Promise.all(["Boris_S", "Mallory_S"].map(newAccount));
  const [page, his] = await Promise.all([signIn(anna), signIn(boris)]);
  await startChat([page, "Anna_S"], [his, "Boris_S"]);
  const [, { host, port }] = (await readSettings()).proxies;
  const fresh = await openPage("#/login", {
    async prepare(opened) {
      const lie = (profile: Profile) => ({ ...profile, id: 1, k: mallory.chatKeys.join() });
      await falsifyProfiles(opened, (profile) =>
        profile.address === boris.address ? lie(profile) : { ...profile, id: 1e9 },
      );
      await opened.route(`**://${host}:${port}/rpc/getuserprofile`, async (route: Route) => {
        await new Promise((resolve) => setTimeout(resolve, 2000));
        await route.continue();
      });
    },
  });
  await enterKey(fresh, anna.phrase);
  await fresh.getByText("Boris_S").first().click();
  await sendMessage(fresh, "Written at once");
  await messageWith(his, "Written at once").waitFor();
});

test("shows a changed name once the slower proxy has it, too", async () => {
  const [anna, boris] = await Promise.all(["Anna_M", "Boris_M"].map(newAccount));
  const [page, his] = await Promise.all([signIn(anna), signIn(boris)]);
  await startChat([page, "Anna_M"], [his, "Boris_M"]);
  const updatesAt = Date.now() + 8000;
  await falsifyProfiles(page, (profile) => (Date.now() < updatesAt ? { ...profile, n: "Boris_M" } : profile));
  const profile = { n: "Boris_N", l: "en", a: "", s: "", i: "", b: "[]", r: "", k: boris.chatKeys.join() };
  await control("publish", boris.address, "userInfo", profile);
  await control("mine");
  await page.getByText("Boris_N").first().waitFor();
  expect(Date.now()).toBeGreaterThan(updatesAt);
});

test("one proxy can't give an unknown user the name of a contact, neither in the chat list nor in search results", async () => {
  const [anna, boris, mallory] = await Promise.all(["Anna_N", "Boris_O", "Mallory_N"].map(newAccount));
  const [page, his, hers] = await Promise.all([anna, boris, mallory].map((account) => signIn(account)));
  await startChat([page, "Anna_N"], [his, "Boris_O"]);
  await falsifyProfiles(page, (profile) =>
    profile.address === mallory.address ? { ...profile, n: "Boris_O" } : profile,
  );
  await page.reload();
  await openChatWith(hers, "Anna_N");
  await sendMessage(hers, "Lend me coins");
  const invitation = page.getByRole("listitem").filter({ hasText: "Invitation" });
  await invitation.getByText(mallory.address.slice(0, 8)).waitFor();
  await page.reload();
  await invitation.getByText(mallory.address.slice(0, 8)).waitFor();
  await page.getByRole("searchbox").fill("Boris_O");
  await page.getByText(boris.address).waitFor();
  expect(await page.getByText(mallory.address).count()).toBe(0);
});

test("with one proxy unreachable, a new device shows the user's name and can edit the profile", async () => {
  const anna = await newAccount("Anna_P");
  const [, { host, port }] = (await readSettings()).proxies;
  const second = `**://${host}:${port}/**`;
  const page = await openPage("#/login", { prepare: (opened) => opened.route(second, (route) => route.abort()) });
  await enterKey(page, anna.phrase);
  await page.getByText("Anna_P").first().waitFor();
  await expect.poll(() => page.evaluate((one) => localStorage.getItem(`dsname_${one}`), anna.address)).toBe("Anna_P");
  await page.evaluate(() => void (location.hash = "#/profile/edit"));
  await page.getByRole("textbox", { name: "Bio" }).fill("I like trains");
  await button(page, /^Save/).click();
  const about = async () => {
    await control("mine");
    const [one] = (await readSettings()).proxies;
    const body = JSON.stringify({ method: "getuserprofile", parameters: [[anna.address]] });
    const request = { method: "POST", headers: { "content-type": "application/json" }, body };
    return (await fetch(`http://${one.host}:${one.port}/rpc/getuserprofile`, request)).text();
  };
  await expect.poll(about).toContain("I like trains");
});
