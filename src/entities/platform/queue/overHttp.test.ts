/** The queue with the real node client, against the proxies of the local network. */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { accountFromKey, signRequest } from "../../../../devnet/accounts";
import { startPlatform, type Platform } from "../../../../devnet/platform/index";
import { bitcoin } from "#entities/platform/chain/index";
import { Api } from "#entities/platform/node/index";
import { UserInfo } from "#entities/platform/records/index";
import type { QueueApp } from "./page";
import { Actions } from "./queue";

const alice = accountFromKey("a1".repeat(32));
const keyPair = bitcoin.ECPair.fromPrivateKey(Buffer.from(alice.privateKey, "hex"));
let platform: Platform;
let queue: Actions;

beforeEach(async () => {
  const stored = new Map<string, string>();
  const getItem = (key: string) => stored.get(key) ?? null;
  vi.stubGlobal("localStorage", { getItem, setItem: (key: string, value: string) => void stored.set(key, value) });
  platform = await startPlatform();
  platform.controls.autoMine(false);

  const unavailable = () => Promise.reject(new Error("no such screen"));
  const app = {
    options: { listofproxies: platform.proxies },
    user: {
      address: { value: alice.address },
      keys: () => keyPair,
      getstate: () => 1,
      signature: (scope?: string) => signRequest(alice, scope || undefined),
    },
    platform: {
      sdk: { syncStorage: { on() {} }, addresses: { storage: { addresses: [] } } },
      ui: { captcha: unavailable, support: unavailable, edituserinfo: unavailable },
    },
  };
  const api = new Api(app as ConstructorParameters<typeof Api>[0]);
  await api.initIf();
  await api.wait.ready();
  queue = new Actions(app as QueueApp, api);
  queue.init();
});
afterEach(async () => {
  queue.destroy();
  vi.unstubAllGlobals();
  await platform.close();
});

async function publish(name: string) {
  const record = new UserInfo();
  record.name.set(name);
  record.keys.set(alice.chatKeys);
  await queue.addAccount(alice.address).loadUnspents();
  const action = await queue.addActionAndSendIfCan(record);
  await action.processingWithIteractions(true);
  return action;
}

test("registration: the first name is taken, the second one is mined", async () => {
  const { controls } = platform;
  controls.createAccount({ secret: "b2".repeat(32), name: "Boris" });
  controls.giveCoins(alice.address, 1);
  controls.mine();

  expect(await publish("Boris")).toMatchObject({ rejected: 18, transaction: null });
  const action = await publish("Alice");
  expect(action.transaction).toMatch(/^[\da-f]{64}$/);
  controls.mine();
  await action.account.loadUnspents();
  expect(action.completed).toBe(true);
  expect(action.account.getStatus()).toBe("registered");
  expect(controls.unknownCalls).toEqual([]);
});

test("a transaction that all nodes have dropped is broadcast again", async () => {
  platform.controls.giveCoins(alice.address, 1);
  platform.controls.mine();
  const action = await publish("Alice");
  const { transaction } = action;
  platform.controls.drop(transaction!);
  await expect(action.checkTransactionWide()).resolves.toBe(-1);
  Object.assign(action, { checkConfirmationUntil: null });
  await action.processing().catch(() => {});
  platform.controls.mine();
  await expect(action.checkTransactionWide()).resolves.toBe(1);
  expect(action.transaction).toBe(transaction);
});
