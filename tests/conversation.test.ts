/** A day of two people who write to each other on the built page. */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import { openPage, useChromium } from "./chromium";
import { newAccount } from "./people";

useChromium();

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name });
const conversation = (page: Page) => page.getByRole("main");
const messages = (page: Page) => conversation(page).getByRole("listitem");
const message = (page: Page, text: string) => messages(page).filter({ hasText: text });
const composer = (page: Page) => page.getByRole("textbox", { name: "Message" });

async function signIn(name: string): Promise<Page> {
  const { phrase } = await newAccount(name);
  const page = await openPage("#/login");
  page.setDefaultTimeout(20_000); // names the step that got stuck
  await page.getByRole("textbox").fill(phrase);
  await page.keyboard.press("Enter");
  await page.getByRole("list", { name: "Chats" }).or(page.getByText("No conversations yet")).first().waitFor();
  return page;
}

async function write(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await page.keyboard.press("Enter");
  await message(page, text).waitFor();
}

test("two people find each other and talk", { timeout: 240_000 }, async () => {
  const [anna, ben] = await Promise.all([signIn("Anna Lind"), signIn("Ben Okoro")]);

  await anna.getByRole("searchbox").fill("Ben Okoro");
  await button(anna, /^Ben Okoro/).click();
  await write(anna, "Are you there?");

  await ben.getByRole("listitem", { name: "Anna Lind" }).click();
  await button(ben, "Accept").click();
  await message(ben, "Are you there?").waitFor();
  await composer(ben).pressSequentially("Ye");
  await conversation(anna).getByText("typing").first().waitFor();
  await write(ben, "Yes, I am");
  await message(anna, "Yes, I am").waitFor();

  expect(await messages(anna).count()).toBe(await messages(ben).count());
});
