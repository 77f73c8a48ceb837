/** For tests: the local platform with the older client's real scripts, and two accounts with profiles and coins. */
import { vi } from "vitest";
import { accountFromKey, type DevnetAccount } from "../../../devnet/accounts";
import { startPlatform } from "../../../devnet/platform/index";
import { bitcoin } from "#entities/platform/chain/index";
import { Actions } from "#entities/platform/queue/index";
import { Api } from "#entities/platform/node/index";
import { Comment, UpvoteShare, UserInfo } from "#entities/platform/records/index";
import { hSDK } from "#entities/platform/sdk/index";
import { loadPlatform } from "./appInitializer";
import { legacyAppConfig, LegacyInstanceBridge } from "./legacyApp";

vi.mock("./scriptLoading", () => ({ loadLegacyScripts: async () => {} }));

export const alice = accountFromKey("a1".repeat(32));
export const boris = accountFromKey("b2".repeat(32));

export function signIn({ address, privateKey }: DevnetAccount): void {
  LegacyInstanceBridge.setUserAddress(address);
  LegacyInstanceBridge.setUserGetKeyPairFc(() => bitcoin.ECPair.fromPrivateKey(Buffer.from(privateKey, "hex")));
}

export async function openPlatform() {
  const stored = new Map<string, string>();
  const setItem = (key: string, value: string) => void stored.set(key, value);
  vi.stubGlobal("localStorage", { getItem: (key: string) => stored.get(key) ?? null, setItem });
  Object.assign(globalThis, { bitcoin, Actions, Api, hSDK, Comment, UpvoteShare, UserInfo });
  const { controls, proxies, close } = await startPlatform();
  controls.autoMine(false);
  controls.createAccount({ secret: alice.privateKey, name: "Alice", coins: 1 });
  controls.createAccount({ secret: boris.privateKey, name: "Boris", coins: 1 });
  legacyAppConfig.options.listofproxies = proxies;
  const { actions } = await loadPlatform();

  return {
    controls,
    callsOf: (method: string) => controls.calls.filter(({ call }) => call === method).length,
    async close() {
      actions.destroy();
      vi.unstubAllGlobals();
      await close();
    },
  };
}
