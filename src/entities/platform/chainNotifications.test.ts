import { once } from "node:events";
import { createServer, type AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import WebSocket from "ws";
import { accountFromKey, signRequest } from "../../../devnet/accounts";
import { startPlatform, type Platform } from "../../../devnet/platform/index";
import { Api } from "#entities/platform/node/index";
import { storeTorMode } from "#shared/native/torChoice";
import { BlockchainSocketClient } from "./chainNotifications";

vi.mock("#shared/native/platform", () => ({ isTorCapable: true }));

const anna = accountFromKey("a1".repeat(32));
const page = Object.assign(new EventTarget(), { visibilityState: "visible" });
const seen: string[] = [];
let platform: Platform;
let api: Api;
let client: BlockchainSocketClient;
let known = 0;

beforeEach(async () => {
  vi.stubGlobal("WebSocket", WebSocket);
  vi.stubGlobal("document", page);
  vi.stubGlobal("localStorage", { getItem: () => null, setItem() {} });
  vi.spyOn(Math, "random").mockReturnValue(0); // the shortest delay before a reconnect
  platform = await startPlatform();
  platform.controls.autoMine(false);
  seen.length = 0;
  known = 0;
  await start(platform.proxies);
});
async function start(listofproxies: Platform["proxies"]): Promise<void> {
  const user = { getstate: () => 1, signature: () => signRequest(anna) };
  api = new Api({ options: { listofproxies }, user, apiHandlers: { success() {}, error() {} } });
  await api.initIf();
  client = new BlockchainSocketClient();
  client.start({
    address: anna.address,
    deviceId: "device",
    getSignature: () => signRequest(anna) as never,
    getApi: () => api as unknown as Api,
    getLastKnownBlock: () => known,
    handlers: {
      onBlock(height) {
        known = height;
        seen.push(`block ${height}`);
      },
      onTransaction: (txid) => seen.push(txid),
      onUserInfo: (address) => seen.push(`profile of ${address}`),
    },
  });
}
afterEach(async () => {
  client.stop();
  await platform.close();
  vi.restoreAllMocks();
});

test("reports blocks, own transactions and changed profiles once each, and missed ones after a reconnect", async () => {
  const { controls } = platform;
  // a socket receives no notifications before it has registered
  await expect.poll(() => controls.calls.map(({ call }) => call)).toContain("register");
  const pay = () => controls.giveCoins(anna.address, 1);
  const first = pay();
  const { address: ben } = controls.createAccount({ name: "Ben" });
  const own = controls.publish(anna.address, "userInfo", { n: "Anna" }); // from another device
  const height = controls.mine();
  await expect.poll(() => seen).toContain(own);
  const notices = [first, `profile of ${ben}`, `block ${height}`, own, `profile of ${anna.address}`];
  await expect.poll(() => seen).toEqual([`block ${height - 1}`, ...notices]);

  seen.length = 0;
  const current = platform.proxies.findIndex(({ port }) => port === api.get.current()!.port);
  await controls.stopProxy(current);
  const missed: string[] = [];
  for (let i = 0; i < 2; i++) {
    missed.push(pay());
    controls.mine();
  }
  const withJunk = ([block, ...notices]: unknown[]) => [block, null, ...notices];
  for (const proxy of [0, 1]) controls.lie(proxy, "getmissedinfo", withJunk);
  controls.delay("getmissedinfo", 300); // so that its answer repeats notifications of the socket
  await expect.poll(() => controls.calls.at(-1)!.call).toBe("getmissedinfo");
  const next = pay();
  controls.mine();
  await expect.poll(() => seen).toContain(missed[0]);
  const newest = `block ${height + 3}`;
  expect(seen).toEqual([newest, next, newest, missed[1], missed[0]]);
});

test("when everything goes through Tor, polls each minute instead of opening a socket", async () => {
  const { controls } = platform;
  await expect.poll(() => controls.calls.map(({ call }) => call)).toContain("register");
  const height = controls.mine();
  await expect.poll(() => seen).toEqual([`block ${height}`]);
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  storeTorMode("always");
  onTestFinished(() => storeTorMode("neveruse"));
  await expect.poll(() => controls.calls.at(-1)!.call).toBe("getmissedinfo");
  const payment = controls.giveCoins(anna.address, 1);
  controls.mine();
  expect(client.isConnected()).toBe(false);
  vi.advanceTimersByTime(60_000);
  await expect.poll(() => seen).toContain(payment);
  expect(controls.calls.filter(({ call }) => call === "register")).toHaveLength(1);
});

test("doesn't wait for a proxy that takes connections and never answers", async () => {
  client.stop();
  const silent = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void silent.close());
  await once(silent, "listening");
  const { port } = silent.address() as AddressInfo;
  await start([{ ...platform.proxies[0], port, wss: port }, platform.proxies[1]]); // the first is the current one
  await expect.poll(() => client.isConnected(), { timeout: 20_000 }).toBe(true);
});
