import { expect, it, vi } from "vitest";
import type { Hcrypto } from "#entities/chat/crypto/index";
import type { AppInitializer } from "#entities/platform/appInitializer";
import type { ChainNotificationOptions } from "#entities/platform/chainNotifications";
import { BlockHeight } from "#entities/platform/node/blockHeight";
import { followChain, onChainActivity } from "./chainEvents";

const start = vi.hoisted(() => vi.fn<(options: ChainNotificationOptions) => void>());
vi.mock("#entities/platform/chainNotifications", () => ({
  BlockchainSocketClient: class {
    start = start;
    stop() {}
  },
}));
vi.mock("#entities/platform/profiles/index", () => ({}));
vi.mock("#entities/platform/appInitializer", () => ({}));
vi.mock("#entities/platform/instance", () => ({ legacyAppConfig: { options: {} } }));

it("a block at a height that can't be stops neither the news of later ones nor the encryption's height", async () => {
  const tell = (_m: string, _p: unknown, { changedata }: any) =>
    [5000, 5000].forEach((height) => changedata({ height }));
  const height = new BlockHeight({ rpcwide: async (...call: [string, unknown, unknown]) => tell(...call) } as never);
  const platform = { getBlockHeight: () => height.check(5000), hearBlockHeight: (told: number) => height.hear(told) };
  const hcrypto = {
    currentblock: { height: 1 },
    setBlock: (block: object) => Object.assign(hcrypto.currentblock, block),
  };
  const ending = new AbortController();
  const news = vi.fn();
  onChainActivity(news);
  followChain(platform as AppInitializer, "PAnna", hcrypto as unknown as Hcrypto, ending.signal, () => {});
  await expect.poll(() => hcrypto.currentblock.height).toBe(5000);
  const { onBlock } = start.mock.calls[0][0].handlers;
  onBlock({ height: 1e12 });
  expect(hcrypto.currentblock.height).toBe(5000);
  onBlock({ height: 5001 });
  expect([hcrypto.currentblock.height, news.mock.calls.length]).toEqual([5001, 3]);
  ending.abort();
});
