/** The built page on a phone. */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import { useChromium } from "./chromium";
import { startChat, newAccount, signIn } from "./people";
import { button } from "./steps";

useChromium();

const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true };
const VISIBLE = 500;

/** As iOS does: the page keeps its height, and a part of it is covered. */
const raiseKeyboard = (page: Page) =>
  page.evaluate((height) => {
    Object.defineProperty(visualViewport, "height", { value: height, configurable: true });
    visualViewport!.dispatchEvent(new Event("resize"));
  }, VISIBLE);

test("search results and the emoji picker stay visible above the keyboard", async () => {
  const [ilse, jakob] = [await newAccount("Ilse"), await newAccount("Jakob")];
  const page = await signIn(ilse, PHONE);
  await startChat([page, "Ilse"], [await signIn(jakob), "Jakob"]);
  const edges = async (role: "navigation" | "textbox" | "dialog") => {
    const { y, height } = (await page.getByRole(role).last().boundingBox())!;
    return [Math.round(y), Math.round(y + height)];
  };

  await raiseKeyboard(page);
  await button(page, "Emoji").tap();
  await page.getByRole("dialog").getByRole("searchbox").waitFor();
  const [top, bottom] = await edges("dialog");
  const [textTop, textBottom] = await edges("textbox");
  expect([top >= 0, bottom <= textTop, textBottom <= VISIBLE]).toEqual([true, true, true]);

  await page.keyboard.press("Escape");
  await button(page, "Go back").tap();
  await page.getByRole("searchbox").tap();
  await page.getByRole("searchbox").fill("Jak");
  await button(page, /^Jakob/)
    .first()
    .click({ trial: true });
  const [tabsTop, tabsBottom] = await edges("navigation");
  expect([tabsBottom, tabsBottom - tabsTop]).toEqual([VISIBLE, 56]);
});
