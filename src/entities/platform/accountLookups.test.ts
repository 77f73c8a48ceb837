import { expect, test } from "vitest";
import { hasCoins } from "./accountLookups";
import type { Api } from "./legacy";

test.each([
  ["a newcomer's coins are seen though the proxy that is asked first hides them", [{ amount: 1 }], true],
  ["an account without coins has none", [], false],
])("%s", async (_what, listed, expected) => {
  const rpcwide: Api["rpcwide"] = async (_method, _parameters, options) => {
    const ask = async (answer: object[]) => options?.changedata?.(answer, "");
    await Promise.allSettled([ask([]), ask(listed)]);
    return {};
  };
  const api = { rpc: async () => [], rpcwide, get: { proxies: () => [1, 2] } } as unknown as Api;
  expect(await hasCoins(api, "P")).toBe(expected);
});
