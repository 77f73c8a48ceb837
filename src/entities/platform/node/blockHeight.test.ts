import { expect, it } from "vitest";
import { BlockHeight, agreedHeight } from "./blockHeight";

const NOW = 3_000_000;

/** Proxies that tell these heights; nothing stands for one that doesn't answer. */
function proxies(heights: (number | undefined)[]) {
  const answer = (height = 0) => (height ? { height } : Promise.reject(new TypeError("Failed to fetch")));
  const rpc = async (_method: string, _parameters: unknown, { proxy }: { proxy: number }) => answer(heights[proxy]);
  return { rpc, get: { proxies: () => heights.map((_height, id) => ({ id })) } } as never;
}

it.each([
  ["both agree", [NOW, NOW], NOW],
  ["one is behind", [NOW - 200, NOW], NOW],
  ["one is absurdly high", [1e12, NOW], NOW],
  ["one of three is absurdly low", [5, NOW, NOW - 1], NOW],
  ["only one answers", [undefined, NOW], NOW],
  ["none answers", [], undefined],
])("%s", async (_case, told, believed) => expect(await agreedHeight(proxies(told))).toBe(believed));

it("goes on with the chain whatever one proxy tells later", async () => {
  const height = new BlockHeight(proxies([NOW, NOW]));
  expect(height.hear(NOW), "nobody was asked yet").toBe(0);
  expect(await height.check(1e12)).toBe(NOW);
  expect(height.hear(1e12)).toBe(NOW);
  expect(height.hear(NOW + 1)).toBe(NOW + 1);
  expect(height.hear(NOW - 200)).toBe(NOW + 1);
});

it("a computer that has slept for weeks takes the new height from its only proxy", async () => {
  const heights = [NOW];
  const height = new BlockHeight(proxies(heights));
  await height.check(NOW);
  heights[0] = NOW + 30_000;
  expect(await height.check(heights[0])).toBe(heights[0]);
});
