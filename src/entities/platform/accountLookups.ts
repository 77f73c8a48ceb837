/** Looks up accounts on the chain: names, coins and registrations. */
import { withTimeout } from "#shared/lib/async/timeout";
import type { Api } from "./legacy";
import { askAll, askAny } from "#entities/platform/node/quorum";
import { readAddress } from "./nodeFields";

const PINNED_TIMEOUT_MS = 5000;
const NO_COINS = Symbol("no coins");

/** A name counts as free once any proxy says so. If that is wrong, the chain refuses the registration. */
export const ownerOfName = (api: Api, name: string): Promise<string | null> =>
  new Promise((resolve, reject) => {
    const onAnswer = (owners: unknown) => {
      if (!readAddress(owners)) resolve(null);
    };
    askAll(api, "getuseraddress", [name], null, onAnswer).then(
      ([owners]) => resolve(readAddress(owners) || null),
      reject,
    );
  });

/** Asks a single node, which may know of a new transaction before the others. Undefined when it fails. */
const askNode = (api: Api, fnode: string, method: string, parameters: unknown[]): Promise<unknown> =>
  withTimeout(api.rpc(method, parameters, { rpc: { fnode } }), PINNED_TIMEOUT_MS, method).catch(() => undefined);

/** Whether any proxy lists coins of the account. `node` is the key of a node to ask first. */
export async function hasCoins(api: Api, address: string, node?: string | null): Promise<boolean> {
  const parameters = [[address], 1, 9_999_999];
  const hasOutputs = (outputs: unknown) => Array.isArray(outputs) && outputs.length > 0;
  if (node && hasOutputs(await askNode(api, node, "txunspent", parameters))) return true;
  try {
    return await askAny(api, "txunspent", parameters, (outputs) => {
      if (!hasOutputs(outputs)) throw NO_COINS;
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
