/** The settings and the profile on the built page. */
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright";
import { expect, inject, test } from "vitest";
import { hexEncodeName } from "#entities/platform/hexName";
import { waitForToast, useChromium } from "./chromium";
import { control, newAccount, readSettings, signIn } from "./people";
import { button, openChat } from "./steps";

useChromium();

/** The parts of the conversation's appearance that the settings change. */
const appearanceOf = (page: Page) =>
  page.getByRole("log").evaluate((log) => {
    const bubble = log.querySelector(".bubble")!;
    const { borderTopLeftRadius, fontSize } = getComputedStyle(bubble);
    return {
      background: getComputedStyle(log).backgroundColor,
      corner: borderTopLeftRadius,
      font: fontSize,
      gap: getComputedStyle(log.querySelector("li:has(.bubble) + li:has(.bubble)")!).marginTop,
      avatars: log.querySelectorAll(".avatar").length > 0,
      times: log.querySelectorAll("time").length > 0,
      accent: getComputedStyle(document.documentElement).getPropertyValue("--color-bg-ac"),
    };
  });

test("appearance settings apply to the conversation, survive a reload, and can be reset", async () => {
  const [nora, olaf] = [await newAccount("Runa"), await newAccount("Olaf")];
  const [page] = [await signIn(nora), await signIn(olaf)]; // creates their accounts on the home server
  const settings = await readSettings();
  const people = [nora, olaf].map(({ address }) => `@${hexEncodeName(address)}:${settings.matrixServerName}`);
  await fetch(new URL("devnet/homeserver/fill", inject("page")), {
    method: "POST",
    body: JSON.stringify(["Harbour", people, 20]),
  });
  const openRoom = async () => {
    await button(page, /^Chats/).click();
    await openChat(page, "Harbour");
    await page.getByRole("log").locator(".bubble").first().waitFor();
  };
  const openAppearance = async () => {
    await button(page, /^Settings/).click();
    await button(page, "Appearance").click();
  };
  await openRoom();
  const before = await appearanceOf(page);

  await openAppearance();
  await button(page, "Green").click();
  await button(page, "Slate").click();
  for (const name of ["XL", "Compact", "Sharp"]) await page.getByText(name, { exact: true }).click();
  for (const name of ["Show avatars in chats", "Show timestamps"]) await page.getByText(name).click();
  const chosen = {
    background: "rgb(100, 116, 139)",
    corner: "4px",
    font: "20px",
    gap: "2px",
    avatars: false,
    times: false,
    accent: "16, 185, 129",
  };
  await openRoom();
  expect(await appearanceOf(page)).toEqual(chosen);
  await page.reload();
  await openRoom();
  expect(await appearanceOf(page)).toEqual(chosen);

  await openAppearance();
  await button(page, "Reset to Defaults").click();
  await page.getByRole("dialog").getByRole("button", { name: "Reset" }).click();
  await openRoom();
  expect(await appearanceOf(page)).toEqual(before);
});

/** Saves the profile, and mines a block so that other users can load it. */
async function save(page: Page): Promise<void> {
  await Promise.all([waitForToast(page, "Saved"), button(page, "Save Changes").click()]);
  await control("mine");
}

async function openProfile(page: Page): Promise<void> {
  await button(page, /^Settings/).click();
  await button(page, "My Profile").click();
}

test("a changed profile is visible to other users, and the private key is shown only after a confirmation", async () => {
  const [pia, quirin] = [await newAccount("Pia"), await newAccount("Quirin")];
  const page = await signIn(pia);
  await openProfile(page);
  const name = page.getByRole("textbox", { name: "Name" });
  await name.fill("Quirin");
  await page.getByText("This name is already taken").waitFor();
  expect(await button(page, "Save Changes").isDisabled()).toBe(true);
  await name.fill("Pia.Sommer");
  await save(page);

  await button(page, "Show private key").click();
  expect(await page.content()).not.toContain(pia.privateKey);
  await button(page, "Yes").click();
  await page.getByText(pia.privateKey).waitFor();
  await page.keyboard.press("Escape");
  await expect.poll(async () => (await page.content()).includes(pia.privateKey)).toBe(false);

  const other = await signIn(quirin);
  await other.getByRole("searchbox").fill("Pia.Sommer");
  await button(other, /^Pia\.Sommer/).waitFor();
});

test("text typed while the profile is being saved stays unsaved, and survives a reload", async () => {
  const page = await signIn(await newAccount("Sanna"));
  const bio = page.getByRole("textbox", { name: "Bio" });
  await openProfile(page);
  await bio.fill("I paint");
  await page.route("**/rpc/sendrawtransactionwithmessage", (route) => sleep(2000).then(() => route.continue()), {
    times: 2, // once for each proxy
  });
  await button(page, "Save Changes").click();
  await button(page, "Saving").waitFor();
  await bio.fill("I paint boats");
  await button(page, /^Save/).and(page.locator(":enabled")).waitFor();
  expect(await page.getByText("Saved").count()).toBe(0);

  await button(page, /^Chats/).click();
  await page.waitForFunction(() => !history.state?.steps?.count); // going back would end the reload
  await page.reload();
  await openProfile(page);
  expect(await bio.inputValue()).toBe("I paint boats");
  await save(page);
  await button(page, "Save Changes").and(page.locator(":disabled")).waitFor();
  await expect.poll(() => page.evaluate(() => document.activeElement!.textContent)).toBe("Edit Profile"); // the focus moves from the disabled button to the heading
  await bio.fill("");
  await button(page, /^Chats/).click();
  await openProfile(page);
  expect(await bio.inputValue()).toBe("");
});

test("saving a name before the profile has loaded keeps the other fields", async () => {
  const rosa = await newAccount("Rosalba");
  const site = (page: Page) => page.getByRole("textbox", { name: "Website" });
  const name = (page: Page) => page.getByRole("textbox", { name: "Name" });
  const first = await signIn(rosa);
  await openProfile(first);
  await expect.poll(() => name(first).inputValue()).toBe("Rosalba");
  await site(first).fill("https://lake.example");
  await save(first);

  let answer = () => {};
  const answered = new Promise<void>((resolve) => (answer = resolve));
  const slow = (page: Page) =>
    page.route("**/rpc/getuserprofile", async (route) => {
      await answered;
      await route.continue();
    });
  const second = await signIn(rosa, { prepare: slow });
  await openProfile(second);
  await name(second).fill("Rosalba_2");
  const saved = waitForToast(second, "Saved");
  await button(second, "Save Changes").click();
  answer();
  await saved;
  await expect.poll(() => site(second).inputValue()).toBe("https://lake.example");
});
