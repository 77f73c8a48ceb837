import { inject } from "vitest";
import { newPhrase, type DevnetAccount } from "../devnet/accounts.ts";

/** A new account with a name on the chain of the page's local network. */
export async function newAccount(name: string): Promise<DevnetAccount & { phrase: string }> {
  const phrase = newPhrase();
  const response = await fetch(new URL("devnet/platform/createAccount", inject("page")), {
    method: "POST",
    body: JSON.stringify([{ secret: phrase, name }]),
  });
  return { phrase, ...((await response.json()) as DevnetAccount) };
}
