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

/** The conversation as it can be read, without times. */
async function shownTo(page: Page): Promise<string[]> {
  const texts = await messages(page).allInnerTexts();
  return texts.map((text) =>
    text
      .replace(/\d\d:\d\d [AP]M/, "")
      .replace(/\s+/g, " ")
      .trim(),
  );
}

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

async function choose(page: Page, text: string, action: string): Promise<void> {
  await message(page, text).last().click({ button: "right" });
  await page.getByRole("menuitem", { name: action, exact: true }).click();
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

  await choose(ben, "Are you there?", "Reply");
  await write(ben, "Yes, I am");
  await message(anna, "Yes, I am").getByRole("button", { name: "Are you there?" }).waitFor();
  await message(anna, "Are you there?").first().getByRole("img", { name: "Read" }).waitFor();

  await message(anna, "Yes, I am").click({ button: "right" });
  await anna.getByRole("menuitemcheckbox", { name: "👍" }).click();
  await message(ben, "Yes, I am").getByRole("button", { name: "👍 1" }).waitFor();

  await choose(ben, "Yes, I am", "Edit");
  await write(ben, "Yes, I am here");
  await message(anna, "Yes, I am here").getByText("edited").waitFor();

  await write(anna, "Wrong chat");
  await message(ben, "Wrong chat").waitFor();
  await choose(anna, "Wrong chat", "Delete");
  await button(anna, "Delete for everyone").click();
  await expect.poll(() => message(ben, "Wrong chat").count()).toBe(0);

  await choose(anna, "Yes, I am here", "Pin");
  await button(ben, /^Pinned Message/).waitFor();

  await ben.context().setOffline(true);
  await conversation(ben).getByText("Waiting for network").waitFor();
  await write(anna, "Where did you go?");
  for (const text of ["Into a tunnel", "And out again"]) await write(ben, text);
  await message(ben, "And out again").getByRole("img", { name: "Sending" }).waitFor();
  await ben.context().setOffline(false);
  await message(ben, "Where did you go?").waitFor();

  const talk = [
    "Are you there?",
    "Anna Lind Are you there? Yes, I am here 👍 1 edited",
    "This message was deleted",
    "Anna Lind pinned a message",
    "Where did you go?",
    "Into a tunnel",
    "And out again",
  ];
  for (const person of [anna, ben]) await expect.poll(() => shownTo(person)).toEqual(talk);
  await expect
    .poll(() =>
      conversation(ben)
        .getByRole("img", { name: /^(Sending|Sent)$/ })
        .count(),
    )
    .toBe(0);
  await ben.reload();
  await ben.getByRole("listitem", { name: "Anna Lind" }).click();
  await expect.poll(() => shownTo(ben)).toEqual(talk);
});
