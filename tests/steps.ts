/** What people find and do on the page. */
import type { Locator, Page } from "playwright";

export const button = (at: Page | Locator, name: string | RegExp) => at.getByRole("button", { name });
export const composer = (page: Page) => page.getByRole("textbox", { name: "Message" });
export const said = (page: Page, text: string) => page.getByRole("log").getByText(text);

/** A private key or recovery phrase, on the page that asks for it. */
export async function enterKey(page: Page, secret: string): Promise<void> {
  await page.getByRole("textbox").fill(secret);
  await page.keyboard.press("Enter");
}

/** One of those in the list. */
export const openChat = (page: Page, name: string) => page.getByRole("listitem", { name }).first().click();

/** Opens the conversation with somebody who is found by name. */
export async function findPerson(page: Page, name: string): Promise<void> {
  await page.getByRole("searchbox").fill(name);
  await button(page, new RegExp(`^${name}`)).click();
}

export async function say(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await composer(page).press("Enter");
}

/** From the menu in the details of the open chat. */
export async function chooseForChat(page: Page, action: string): Promise<void> {
  await button(page, "Information").click();
  await button(page, "More").click();
  await page.getByRole("menuitem", { name: action }).click();
}

/** How many pictures of the call move. */
export const movingPictures = (page: Page) =>
  page.getByRole("dialog").evaluate((call) => {
    const videos = [...call.querySelectorAll("video")];
    return videos.filter((video) => video.videoWidth > 1 && video.currentTime > 0).length;
  });

/** As if they went to another window, or came back. */
export const setVisible = (page: Page, state: "visible" | "hidden") =>
  page.evaluate((value) => {
    Object.defineProperty(document, "visibilityState", { value, configurable: true });
    document.dispatchEvent(new Event("visibilitychange"));
  }, state);
