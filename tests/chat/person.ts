/** People who use the chat, each in a browser profile of their own. */
import type { BrowserContext, Page } from "playwright";
import { inject } from "vitest";
import { newPhrase } from "../../devnet/accounts.ts";
import type { Devnet } from "../../devnet/main.ts";
import { newProfile } from "../chromium";
import type {} from "./page/main";

export interface Person {
  address: string;
  secret: string;
  profile: BrowserContext;
  page: Page;
}

export async function newPerson(net: Devnet, name: string): Promise<Person> {
  const secret = newPhrase();
  const { address } = net.controls.platform.createAccount({ secret, name });
  const profile = await newProfile();
  await profile.addInitScript((settings) => void (globalThis.settings = settings), net.settings);
  const page = await openChat(profile);
  await page.evaluate((given) => engine.auth.login(given), secret);
  await whenConnected(page);
  return { address, secret, profile, page };
}

/** A tab; whoever was signed in before still is. */
export async function openChat(profile: BrowserContext): Promise<Page> {
  const page = await profile.newPage();
  await page.goto(inject("chatPage"));
  await page.waitForFunction(() => globalThis.engine);
  return page;
}

export const whenConnected = (page: Page) =>
  page.waitForFunction(() => engine.auth.matrixReady && engine.chat.initialSyncStatus === "ready");

/** Opens the conversation of two people, as the first of them. */
export async function directRoom(person: Person, other: Person): Promise<string> {
  const roomId = await person.page.evaluate((address) => engine.contacts.getOrCreateRoom(address), other.address);
  if (!roomId) throw new Error("no room");
  return roomId;
}
