/** What the chain knows of an account. A node's key as the last argument asks that node first. */
import { withTimeout } from "#shared/lib/async/timeout";
import type { Api } from "./legacy";
import { askAll, askAny } from "#entities/platform/node/quorum";
import { readAddress } from "./nodeFields";

const PINNED_MS = 5000;
const NO_COINS = Symbol("no coins");

/** Nobody has the name once any proxy says so: if that is wrong, the chain refuses it. */
export const ownerOfName = (api: Api, name: string): Promise<string | null> =>
  new Promise((resolve, reject) => {
    const onAnswer = (owners: unknown) => readAddress(owners) || resolve(null);
    askAll(api, "getuseraddress", [name], null, onAnswer).then(
      ([owners]) => resolve(readAddress(owners) || null),
      reject,
    );
  });

/** What the node says, which may have heard of it before all others; nothing when it can't tell. */
const askNode = (api: Api, fnode: string, method: string, parameters: unknown[]): Promise<unknown> =>
  withTimeout(api.rpc(method, parameters, { rpc: { fnode } }), PINNED_MS, method).catch(() => undefined);

/** Whether the account has coins to act with: any proxy that knows of some will do. */
export async function hasCoins(api: Api, address: string, node?: string | null): Promise<boolean> {
  const question = [[address], 1, 9_999_999];
  const areThere = (outputs: unknown) => Array.isArray(outputs) && outputs.length > 0;
  if (node && areThere(await askNode(api, node, "txunspent", question))) return true;
  try {
    return await askAny(api, "txunspent", question, (outputs) => {
      if (!areThere(outputs)) throw NO_COINS;
      return true;
    });
  } catch (failure) {
    if (failure === NO_COINS) return false;
    throw failure;
  }
}

export async function isRegistered(api: Api, address: string, node: string): Promise<boolean> {
  return readAddress(await askNode(api, node, "getuserstate", [address])) === address;
}
