/** Elements and user actions that many tests of the built page need. */
import type { Locator, Page } from "playwright";

export const button = (at: Page | Locator, name: string | RegExp) => at.getByRole("button", { name });
export const composer = (page: Page) => page.getByRole("textbox", { name: "Message" });
export const messageWith = (page: Page, text: string) => page.getByRole("log").getByText(text);

/** Enters a private key or recovery phrase on the sign-in page. */
export async function enterKey(page: Page, secret: string): Promise<void> {
  await page.getByRole("textbox").fill(secret);
  await page.keyboard.press("Enter");
}

/** Opens a chat in the chat list. */
export const openChat = (page: Page, name: string) => page.getByRole("listitem", { name }).first().click();

/** Searches for a user by name, and opens the chat with them. */
export async function openChatWith(page: Page, name: string): Promise<void> {
  await page.getByRole("searchbox").fill(name);
  await button(page, new RegExp(`^${name}`)).click();
}

export async function sendMessage(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await composer(page).press("Enter");
}

/** Chooses an action from the menu in the details of the open chat. */
export async function chooseChatAction(page: Page, action: string): Promise<void> {
  await button(page, "Information").click();
  await button(page, "More").click();
  await page.getByRole("menuitem", { name: action }).click();
}

/** The number of videos in the call that are playing. */
export const countPlayingVideos = (page: Page) =>
  page.getByRole("dialog").evaluate((call) => {
    const videos = [...call.querySelectorAll("video")];
    return videos.filter((video) => video.videoWidth > 1 && video.currentTime > 0).length;
  });

/** Simulates that the user leaves the window or returns to it. */
export const setVisible = (page: Page, state: "visible" | "hidden") =>
  page.evaluate((value) => {
    Object.defineProperty(document, "visibilityState", { value, configurable: true });
    document.dispatchEvent(new Event("visibilitychange"));
  }, state);
