import type { Page } from "playwright";
import { inject } from "vitest";
import { matrixCredentials } from "#entities/auth/chatStart/credentials";
import type { Settings } from "#shared/config/settings";
import { hexEncodeName } from "#entities/platform/hexName";
import { openPage } from "./chromium";
import { button, enterKey, findPerson, said, say } from "./steps";
import { newPhrase, type DevnetAccount } from "../devnet/accounts";

/** Steers the platform of the page's local network, which all test files share. */
export const control = (name: string, ...values: unknown[]) =>
  fetch(new URL(`devnet/platform/${name}`, inject("page")), { method: "POST", body: JSON.stringify(values) });

/** A new account with a name on the chain of the page's local network. */
export async function newAccount(name: string): Promise<DevnetAccount & { phrase: string }> {
  const phrase = newPhrase();
  const response = await control("createAccount", { secret: phrase, name });
  if (!response.ok) throw new Error(`no account "${name}": ${await response.text()}`); // the name may be taken
  return { phrase, ...((await response.json()) as DevnetAccount) };
}

/** The settings of the built page on its local network. */
export async function readSettings(): Promise<Settings> {
  const script = await (await fetch(new URL("settings.js", inject("page")))).text();
  return JSON.parse(script.slice(script.indexOf("{")));
}

/** What an account that has signed in before asks of the home server elsewhere. */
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

/** Groups that their owner has made elsewhere, with the others invited. Gives their ids. */
export async function newGroups(
  settings: Settings,
  names: string[],
  owner: DevnetAccount,
  ...others: DevnetAccount[]
): Promise<string[]> {
  const call = await signInElsewhere(settings, owner);
  const invite = others.map(({ address }) => `@${hexEncodeName(address)}:${settings.matrixServerName}`);
  // every member publishes keys
  const power_level_content_override = { events: { "m.room.encryption": 0 } };
  const ids: string[] = [];
  for (const name of names)
    ids.push((await call("POST", "createRoom", { name, invite, power_level_content_override })).room_id);
  return ids;
}

export const newGroup = (settings: Settings, name: string, ...people: [DevnetAccount, ...DevnetAccount[]]) =>
  newGroups(settings, [name], ...people);

/** A new account's window on the page, with its empty list of chats. */
export async function signIn({ phrase }: { phrase: string }, options?: Parameters<typeof openPage>[1]): Promise<Page> {
  const page = await openPage("#/login", options);
  await enterKey(page, phrase);
  await page.getByText("No conversations yet").waitFor();
  return page;
}

/** Two who are signed in begin a chat. Each has seen that the other is there: before, nobody can be called. */
export async function meet([one, name]: [Page, string], [other, otherName]: [Page, string]): Promise<void> {
  await findPerson(one, otherName);
  await other.getByText(name, { exact: true }).first().click();
  await button(other, "Accept").click();
  await say(other, "Here I am");
  await said(one, "Here I am").waitFor();
}
