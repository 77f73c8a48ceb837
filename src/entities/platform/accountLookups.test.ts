import { expect, test } from "vitest";
import { hasCoins, ownerOfName } from "./accountLookups";
import type { Api } from "./legacy";

test.each([
  ["finds the coins of a new account though the first proxy hides them", [{ amount: 1 }], true],
  ["finds no coins for an empty account", [], false],
])("%s", async (_what, listed, expected) => {
  const rpc = async (_method: string, _parameters: unknown, options?: { proxy: number }) =>
    options?.proxy === 2 ? listed : [];
  const api = { rpc, get: { proxies: () => [{ id: 1 }, { id: 2 }] } } as unknown as Api;
  expect(await hasCoins(api, "P")).toBe(expected);
});

test.each([
  ["free as soon as one proxy says so, though another does not respond", [[], new Promise(() => {})], null],
  ["taken when all proxies say so", [[{ address: "P" }], [{ address: "P" }]], "P"],
])("a name is %s", async (_what, answers, owner) => {
  const rpc = async (_method: string, _parameters: unknown, { proxy }: { proxy: number }) => answers[proxy];
  const api = { rpc, get: { proxies: () => [{ id: 0 }, { id: 1 }] } } as unknown as Api;
  expect(await ownerOfName(api, "Anna")).toBe(owner);
});
