import { expect, it } from "vitest";
import { BlockHeight, agreedHeight } from "./blockHeight";

const NOW = 3_000_000;

/** Proxies that report these heights; undefined for one that doesn't respond. */
function proxies(heights: (number | undefined)[]) {
  const answer = (height = 0) => (height ? { height } : Promise.reject(new TypeError("Failed to fetch")));
  const rpc = async (_method: string, _parameters: unknown, { proxy }: { proxy: number }) => answer(heights[proxy]);
  return { rpc, get: { proxies: () => heights.map((_height, id) => ({ id })) } } as never;
}

it.each([
  ["both agree", [NOW, NOW], NOW],
  ["one lags", [NOW - 200, NOW], NOW],
  ["one is absurdly high", [1e12, NOW], NOW],
  ["one of three is absurdly low", [5, NOW, NOW - 1], NOW],
  ["only one responds", [undefined, NOW], NOW],
  ["none responds", [], undefined],
])("%s", async (_case, reported, agreed) => expect(await agreedHeight(proxies(reported))).toBe(agreed));

it("follows the chain, whatever a single proxy reports later", async () => {
  const height = new BlockHeight(proxies([NOW, NOW]));
  expect(height.update(NOW), "no proxy was asked yet").toBe(0);
  expect(await height.verify(1e12)).toBe(NOW);
  expect(height.update(1e12)).toBe(NOW);
  expect(height.update(NOW + 1)).toBe(NOW + 1);
  expect(height.update(NOW - 200)).toBe(NOW + 1);
});

it("accepts a much greater height from the only proxy, as after weeks of sleep", async () => {
  const heights = [NOW];
  const height = new BlockHeight(proxies(heights));
  await height.verify(NOW);
  heights[0] = NOW + 30_000;
  expect(await height.verify(heights[0])).toBe(heights[0]);
});
