/** What links from outside open, for somebody who is signed in. */
import { expect, test } from "vitest";
import { notice, openPage, useChromium } from "./chromium";
import { newAccount } from "./people";

useChromium();

test("an invitation opens the chat with its sender, also in a page that is open already", async () => {
  const [emma, felix, greta] = await Promise.all(["Emma", "Felix", "Greta"].map(newAccount));
  const page = await openPage(`invite?ref=${felix.address}`);
  await page.getByRole("link", { name: "Get Started" }).click();
  await page.getByRole("textbox").fill(emma.privateKey);
  await Promise.all([notice(page, "Invite accepted"), page.keyboard.press("Enter")]);
  await page.getByText("Felix").first().waitFor();

  await page.evaluate((address) => void (location.hash = `#/invite?ref=${address}`), greta.address);
  await page.getByText("Greta").first().waitFor();
  expect(page.url()).toMatch(/#\/chat$/);
  expect(await page.evaluate(() => localStorage.getItem("merelin-chat-referral"))).toBeNull();

  // the link is no step back, which would close that chat or the question
  await page.goto(`${page.url().split("#")[0]}#/join?room=!nobody:localhost`); // as from the address bar
  const question = page.getByRole("dialog").filter({ hasText: "Private room" });
  await question.getByRole("button", { name: "Cancel" }).click();
  await page.getByRole("textbox", { name: "Message" }).waitFor();
});
