/** The download page, and the offer to install the application for phones. */
import { expect, test } from "vitest";
import { openPage, useChromium } from "./chromium";
import { newAccount, readSettings, signIn } from "./people";
import { button, enterKey } from "./steps";

useChromium();

test("the download page links the latest release, or the list of releases if the package is on an unknown site", async () => {
  const { latestRelease, releasePage } = await readSettings();
  const page = await signIn(await newAccount("Edith"));
  const packages = () =>
    page
      .getByRole("link", { name: "Download for Android" })
      .evaluateAll((links) => links.map((a) => a.getAttribute("href")));
  const visit = async () => {
    await page.evaluate(() => (location.hash = "/chat"));
    await page.getByRole("tablist").first().waitFor();
    await page.evaluate(() => (location.hash = "/download"));
  };
  await visit();
  await page.getByText("v1.0.0", { exact: true }).waitFor();
  const apk = new URL("/downloads/kavro-chat.apk", releasePage).href;
  expect(await packages()).toEqual([apk, apk]);

  const assets = [{ name: "kavro.apk", browser_download_url: "https://elsewhere.example/kavro.apk" }];
  await page.route(latestRelease, (route) => route.fulfill({ json: { tag_name: "2.0", assets } }));
  await visit();
  await page.getByText("v2.0", { exact: true }).waitFor();
  expect(await packages()).toEqual([releasePage, releasePage]);
});

test("a phone's browser shows an offer to install the application until it is dismissed", async () => {
  const page = await openPage("#/login", { userAgent: "Mozilla/5.0 (Linux; Android 14) Chrome/156.0 Mobile" });
  const offer = page.getByText("Get the app for a better experience");
  await offer.waitFor();
  await enterKey(page, (await newAccount("Henrik")).phrase);
  await page.getByText("No conversations yet").waitFor();
  await offer.waitFor();
  await button(page, "Close").click();
  await offer.waitFor({ state: "detached" });
  await page.reload();
  await page.getByText("No conversations yet").waitFor();
  expect(await offer.count()).toBe(0);
});
