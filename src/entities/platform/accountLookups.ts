/** What the chain knows of an account. A node's key as the last argument asks that node alone. */
import { withTimeout } from "#shared/lib/timeout";
import type { Api } from "./legacy";
import { askAny } from "./node/askAny";
import { agreed } from "./node/witnesses";

const PINNED_MS = 5000;
const pinned = (node?: string | null) => (node ? { rpc: { fnode: node } } : undefined);

export async function ownerOfName(api: Api, name: string): Promise<string | null> {
  const owners = await agreed<{ address?: string }[]>(api, "getuseraddress", [name]);
  return (Array.isArray(owners) && owners[0]?.address) || null;
}

const NO_COINS = "no coins";

/** Whether the account has coins to act with, as any proxy says: one could hide them. The node that reported them is asked first. */
export async function hasCoins(api: Api, address: string, node?: string | null): Promise<boolean> {
  const question = [[address], 1, 9_999_999];
  const read = (outputs: unknown) => {
    if (!Array.isArray(outputs) || !outputs.length) throw NO_COINS;
    return true;
  };
  if (node) {
    try {
      return read(await withTimeout(api.rpc("txunspent", question, pinned(node)), PINNED_MS, "checkUnspents(pinned)"));
    } catch (error) {
      console.warn("[appInit] checkUnspents: the others are asked too:", error);
    }
  }
  return askAny(api, "txunspent", question, read).catch((failure: unknown) => {
    if (failure === NO_COINS) return false;
    throw failure;
  });
}
