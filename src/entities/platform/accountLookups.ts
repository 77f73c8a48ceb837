/** What the chain knows of an account. A node's key as the last argument asks that node alone. */
import { withTimeout } from "#shared/lib/timeout";
import type { Api } from "./legacy";
import { agreed } from "./node/witnesses";
import { PROXY_CALL_TIMEOUT_MS } from "./proxyCalls";

const pinned = (node?: string | null) => (node ? { rpc: { fnode: node } } : undefined);

export async function ownerOfName(api: Api, name: string): Promise<string | null> {
  const owners = await agreed<{ address?: string }[]>(api, "getuseraddress", [name]);
  return (Array.isArray(owners) && owners[0]?.address) || null;
}

/** Whether the account has coins to act with. The node that reported a transaction is asked first, then any. */
export async function hasCoins(api: Api, address: string, node?: string | null): Promise<boolean> {
  const ask = async (askedNode?: string | null) => {
    const outputs: unknown = await api.rpc("txunspent", [[address], 1, 9_999_999], pinned(askedNode));
    return Array.isArray(outputs) && outputs.length > 0;
  };
  if (node) {
    try {
      if (await withTimeout(ask(node), PROXY_CALL_TIMEOUT_MS, "checkUnspents(pinned)")) return true;
    } catch (error) {
      console.warn("[appInit] checkUnspents: pinned-node check failed, falling back to failover:", error);
    }
  }
  return ask();
}
