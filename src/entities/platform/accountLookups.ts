/** What the chain knows of an account. A node's key as the last argument asks that node alone. */
import { withTimeout } from "#shared/lib/timeout";
import type { Api } from "./legacy";
import { findAny } from "./node/askAny";
import { agreed } from "./node/witnesses";

const PINNED_MS = 5000;
const pinned = (node?: string | null) => (node ? { rpc: { fnode: node } } : undefined);

export async function ownerOfName(api: Api, name: string): Promise<string | null> {
  const owners = await agreed<{ address?: string }[]>(api, "getuseraddress", [name]);
  return (Array.isArray(owners) && owners[0]?.address) || null;
}

/** Whether the account has coins to act with, as any proxy says: one could hide them. The node that reported them is asked first. */
export async function hasCoins(api: Api, address: string, node?: string | null): Promise<boolean> {
  const question = [[address], 1, 9_999_999];
  const read = (outputs: unknown) => (Array.isArray(outputs) && outputs.length > 0) || undefined;
  if (node) {
    try {
      const asked = api.rpc("txunspent", question, pinned(node));
      if (read(await withTimeout(asked, PINNED_MS, "checkUnspents(pinned)"))) return true;
    } catch (error) {
      console.warn("[appInit] checkUnspents: the others are asked too:", error);
    }
  }
  return !!(await findAny(api, "txunspent", question, read));
}
