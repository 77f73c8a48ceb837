/** Users for the chat tests. Each has a browser profile of their own, with the chat page without screens. */
import type { BrowserContext, Page } from "playwright";
import { expect, inject, vi } from "vitest";
import { newPhrase } from "../../devnet/accounts";
import type { Devnet } from "../../devnet/main";
import { newProfile } from "../chromium";
import type * as actions from "./page/actions";
import type {} from "./page/main";

export interface Person {
  name: string;
  address: string;
  secret: string;
  profile: BrowserContext;
  page: Page;
}

type Actions = typeof actions;

const names = new Map<string, string>();
export const nameOf = (address: string) => names.get(address);

export async function newPerson(net: Devnet, name: string): Promise<Person> {
  const secret = newPhrase();
  const { address } = net.controls.platform.createAccount({ secret, name });
  names.set(address, name);
  return { name, address, secret, ...(await signIn(net, secret)) };
}

/** Signs in on a new device. */
export async function signIn(net: Devnet, secret: string): Promise<{ profile: BrowserContext; page: Page }> {
  const profile = await newProfile();
  await profile.addInitScript((settings) => {
    globalThis.settings = settings;
    // Playwright's calls would count as user activation, after which the page asks before it reloads.
    Object.defineProperty(navigator, "userActivation", { value: { hasBeenActive: false } });
  }, net.settings);
  const page = await openChat(profile);
  expect(await page.evaluate(async (given) => (await engine.auth.login(given)).error, secret)).toBeNull();
  await whenConnected(page);
  return { profile, page };
}

/** Opens a tab in an existing profile, with the accounts that are signed in there. */
export async function openChat(profile: BrowserContext): Promise<Page> {
  const page = await profile.newPage();
  await page.goto(inject("chatPage"));
  await page.waitForFunction(() => globalThis.engine?.chat);
  await page.mouse.wheel(0, 1); // messages count as read only after user input
  return page;
}

export async function whenConnected(page: Page): Promise<void> {
  const isConnected = () => globalThis.engine?.auth.matrixReady && engine.chat.initialSyncStatus === "ready";
  try {
    await page.waitForFunction(isConnected);
  } catch (cause) {
    const state = await page.evaluate(() => {
      const { address, chatStart, matrixError, matrixReady } = engine.auth;
      const { initialSyncStatus, syncState } = engine.chat;
      return { address, chatStart, matrixError, matrixReady, initialSyncStatus, syncState };
    });
    throw new Error(`Not connected: ${JSON.stringify(state)}`, { cause });
  }
}

/** Runs an action in the user's page: `act(anna, "sendText", roomId, "Hello")`. */
export async function act<Name extends keyof Actions>(
  { page }: Pick<Person, "page">,
  action: Name,
  ...args: Parameters<Actions[Name]>
): Promise<Awaited<ReturnType<Actions[Name]>>> {
  const call = ([name, given]: [string, unknown[]]) => (engine as any)[name](...given);
  return await page.evaluate(call, [action, args] as [string, unknown[]]);
}

/** Opens or creates the direct chat with another user. */
export async function directRoom(person: Person, other: Pick<Person, "address">): Promise<string> {
  const roomId = await person.page.evaluate((address) => engine.contacts.getOrCreateRoom(address), other.address);
  if (!roomId) throw new Error("no room");
  return roomId;
}

/** The messages in the user's database. */
export const messagesOf = ({ page }: Pick<Person, "page">, roomId: string) =>
  page.evaluate((id) => engine.messages(id), roomId);

/** Repeats the check until it succeeds. */
export const waitFor = <T>(check: () => Promise<T>) => vi.waitFor(check, { timeout: 60_000, interval: 100 });

/** Waits for a message with that text. */
export const messageOf = (person: Person, roomId: string, text: string) =>
  waitFor(async () => {
    const message = (await messagesOf(person, roomId)).find(({ content }) => content === text);
    expect(message, `"${text}" at ${person.name}'s`).toMatchObject({ status: "sent" });
    return message!;
  });

declare global {
  var shownNotifications: Set<object>;
}

/** Simulates that the page is in the background. The returned function counts its open notifications. */
export async function countNotifications({ page }: Pick<Person, "page">): Promise<() => Promise<number>> {
  await page.evaluate(() => {
    document.hasFocus = () => false;
    dispatchEvent(new Event("blur"));
    const shown = (globalThis.shownNotifications = new Set());
    class Notice extends EventTarget {
      static permission = "granted";
      close = () => shown.delete(this);
      readonly data: unknown;
      constructor(_title: string, { data }: NotificationOptions) {
        super();
        this.data = data;
        shown.add(this);
      }
    }
    globalThis.Notification = Notice as never;
  });
  return () => page.evaluate(() => globalThis.shownNotifications.size);
}
