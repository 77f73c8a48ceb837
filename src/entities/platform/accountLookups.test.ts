import { expect, test } from "vitest";
import { hasCoins, ownerOfName } from "./accountLookups";
import type { Api } from "./legacy";

test.each([
  ["a newcomer's coins are seen though the proxy that is asked first hides them", [{ amount: 1 }], true],
  ["an account without coins has none", [], false],
])("%s", async (_what, listed, expected) => {
  const rpc = async (_method: string, _parameters: unknown, options?: { proxy: number }) =>
    options?.proxy === 2 ? listed : [];
  const api = { rpc, get: { proxies: () => [{ id: 1 }, { id: 2 }] } } as unknown as Api;
  expect(await hasCoins(api, "P")).toBe(expected);
});

test.each([
  ["free as soon as one proxy says so, though another says nothing", [[], new Promise(() => {})], null],
  ["taken when all say so", [[{ address: "P" }], [{ address: "P" }]], "P"],
])("a name is %s", async (_what, answers, owner) => {
  const rpc = async (_method: string, _parameters: unknown, { proxy }: { proxy: number }) => answers[proxy];
  const api = { rpc, get: { proxies: () => [{ id: 0 }, { id: 1 }] } } as unknown as Api;
  expect(await ownerOfName(api, "Anna")).toBe(owner);
});
