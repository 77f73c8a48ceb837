import type { Page } from "playwright";
import { inject, TestRunner } from "vitest";
import { matrixCredentials } from "#entities/auth/chatStart/credentials";
import type { Settings } from "#shared/config/settings";
import { hexEncodeName } from "#entities/platform/hexName";
import { openPage } from "./chromium";
import { button, enterKey, openChatWith, messageWith, sendMessage } from "./steps";
import { newPhrase, type DevnetAccount } from "../devnet/accounts";

/** Calls a control of the platform in the page's local network, which all test files share. */
export const control = (name: string, ...values: unknown[]) =>
  fetch(new URL(`devnet/platform/${name}`, inject("page")), { method: "POST", body: JSON.stringify(values) });

/** Creates an account with a profile in the page's local network. */
export async function newAccount(name: string): Promise<DevnetAccount & { phrase: string }> {
  const phrase = newPhrase();
  if (TestRunner.getCurrentTest()?.result?.retryCount) {
    await control("publish", name, "accDel", {}); // the account of the first try
    await control("mine");
  }
  const response = await control("createAccount", { secret: phrase, name });
  if (!response.ok) throw new Error(`no account "${name}": ${await response.text()}`); // the name may be taken
  return { phrase, ...((await response.json()) as DevnetAccount) };
}

/** Reads the settings of the built page. */
export async function readSettings(): Promise<Settings> {
  const script = await (await fetch(new URL("settings.js", inject("page")))).text();
  return JSON.parse(script.slice(script.indexOf("{")));
}

/** Signs an account in as another device, without a page. It must have signed in before. Returns a function for requests. */
export async function signInElsewhere({ matrixHost }: Settings, account: DevnetAccount) {
  let authorization = "";
  const call = async (method: "POST" | "PUT", path: string, body: object) => {
    const request = { method, body: JSON.stringify(body), headers: { authorization } };
    return (await fetch(`${matrixHost}/_matrix/client/v3/${path}`, request)).json();
  };
  const { username: user, password } = matrixCredentials(account);
  const identifier = { type: "m.id.user", user };
  const { access_token } = await call("POST", "login", { type: "m.login.password", identifier, password });
  authorization = `Bearer ${access_token}`;
  return call;
}

/** Creates groups without a page, and invites the other accounts. Returns the room ids. */
export async function newGroups(
  settings: Settings,
  names: string[],
  owner: DevnetAccount,
  ...others: DevnetAccount[]
): Promise<string[]> {
  const call = await signInElsewhere(settings, owner);
  const invite = others.map(({ address }) => `@${hexEncodeName(address)}:${settings.matrixServerName}`);
  // every member must be able to publish keys
  const power_level_content_override = { events: { "m.room.encryption": 0 } };
  const ids: string[] = [];
  for (const name of names)
    ids.push((await call("POST", "createRoom", { name, invite, power_level_content_override })).room_id);
  return ids;
}

export const newGroup = (settings: Settings, name: string, ...people: [DevnetAccount, ...DevnetAccount[]]) =>
  newGroups(settings, [name], ...people);

/** Opens the page and signs in with an account that has no chats yet. */
export async function signIn({ phrase }: { phrase: string }, options?: Parameters<typeof openPage>[1]): Promise<Page> {
  const page = await openPage("#/login", options);
  await enterKey(page, phrase);
  await page.getByText("No conversations yet").waitFor();
  return page;
}

/** Starts a chat between two signed-in users, and waits until the first has seen a message of the other: calls need that. */
export async function startChat([one, name]: [Page, string], [other, otherName]: [Page, string]): Promise<void> {
  await openChatWith(one, otherName);
  await other.getByText(name, { exact: true }).first().click();
  await button(other, "Accept").click();
  await sendMessage(other, "Here I am");
  await messageWith(one, "Here I am").waitFor();
}
