import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import type { Hcrypto } from "#entities/chat/crypto/index";
import type { AppInitializer } from "#entities/platform/appInitializer";
import type { ChainNotificationOptions } from "#entities/platform/chainNotifications";
import { BlockHeight } from "#entities/platform/node/blockHeight";
import { useUserStore } from "#entities/platform/profiles/index";
import { followChain, onChainActivity } from "./chainEvents";

const start = vi.hoisted(() => vi.fn<(options: ChainNotificationOptions) => void>());
vi.mock("#entities/platform/chainNotifications", () => ({
  BlockchainSocketClient: class {
    start = start;
    stop() {}
  },
}));
const platform = vi.hoisted(() => ({
  names: ["Anna", "Anna", "Anna B"],
  name: "",
  getBlockHeight: async () => 0,
  people: { isCached: async () => true },
  loadUsersInfo: async () => void (platform.name = platform.names.shift() ?? platform.name),
  getUserData: () => (platform.name ? { name: platform.name } : null),
}));
vi.mock("#entities/platform/appInitializer", () => ({ loadPlatform: async () => platform }));
vi.stubGlobal("localStorage", { getItem: () => null, setItem() {}, removeItem() {} });
vi.mock("#entities/platform/legacyApp", () => ({ legacyAppConfig: { options: {} } }));

it("ignores an impossible block height for encryption, and still reports later blocks", async () => {
  const proxies = () => [{ id: 1 }, { id: 2 }];
  const height = new BlockHeight({ rpc: async () => ({ height: 5000 }), get: { proxies } } as never);
  const platform = {
    getBlockHeight: () => height.verify(5000),
    updateBlockHeight: (reported: number) => height.update(reported),
  };
  const hcrypto = {
    currentblock: { height: 1 },
    setBlock: (block: object) => Object.assign(hcrypto.currentblock, block),
  };
  const ending = new AbortController();
  const listener = vi.fn();
  onChainActivity(listener);
  followChain(platform as AppInitializer, "PAnna", hcrypto as unknown as Hcrypto, ending.signal, () => {});
  await expect.poll(() => hcrypto.currentblock.height).toBe(5000);
  const { onBlock } = start.mock.calls[0][0].handlers;
  onBlock(1e12);
  expect(hcrypto.currentblock.height).toBe(5000);
  onBlock(5001);
  expect([hcrypto.currentblock.height, listener.mock.calls.length]).toEqual([5001, 3]);
  ending.abort();
});

it("shows a changed name once a second proxy has it, even if this page has not loaded the profile yet", async () => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
  const people = useUserStore();
  const texts = { about: "", image: "", site: "", language: "" };
  people.setUser("PAnna", { address: "PAnna", name: "Anna", ...texts, cachedAt: 1 });
  const ending = new AbortController();
  const hcrypto = { currentblock: { height: 0 } } as Hcrypto;
  followChain(platform as unknown as AppInitializer, "PMe", hcrypto, ending.signal, () => {});
  start.mock.lastCall![0].handlers.onUserInfo("PAnna");
  await vi.advanceTimersByTimeAsync(20_000);
  expect(people.getUser("PAnna")?.name).toBe("Anna B");
  ending.abort();
  vi.useRealTimers();
});

it("loads the own profile once for thousands of notifications", () => {
  vi.useFakeTimers();
  const ending = new AbortController();
  const loadProfile = vi.fn();
  followChain(platform as unknown as AppInitializer, "PMe", {} as Hcrypto, ending.signal, loadProfile);
  const { onUserInfo } = start.mock.lastCall![0].handlers;
  for (let i = 0; i < 5000; i++) onUserInfo("PMe");
  vi.advanceTimersByTime(1000);
  onUserInfo("PMe");
  expect(loadProfile).toHaveBeenCalledOnce();
  ending.abort();
  vi.useRealTimers();
});
