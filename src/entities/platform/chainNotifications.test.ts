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
/** What the client has reported, oldest first. */
const reported: string[] = [];
let platform: Platform;
let api: Api;
let client: BlockchainSocketClient;
let lastKnownBlock = 0;

beforeEach(async () => {
  vi.stubGlobal("WebSocket", WebSocket);
  vi.stubGlobal("document", page);
  vi.stubGlobal("localStorage", { getItem: () => null, setItem() {} });
  vi.spyOn(Math, "random").mockReturnValue(0); // the shortest delay before a reconnect
  platform = await startPlatform();
  platform.controls.autoMine(false);
  reported.length = 0;
  lastKnownBlock = 0;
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
    getLastKnownBlock: () => lastKnownBlock,
    handlers: {
      onBlock(height) {
        lastKnownBlock = height;
        reported.push(`block ${height}`);
      },
      onTransaction: (txid) => reported.push(txid),
      onUserInfo: (address) => reported.push(`profile of ${address}`),
    },
  });
}
afterEach(async () => {
  client.stop();
  await platform.close();
  vi.restoreAllMocks();
});

/** Before a socket has registered, it receives no notifications. */
const waitForRegistration = () =>
  expect.poll(() => platform.controls.calls.map(({ call }) => call)).toContain("register");

test("reports blocks, own transactions and changed profiles, and after a reconnect the missed transactions once", async () => {
  const { controls } = platform;
  await waitForRegistration();
  const pay = () => controls.giveCoins(anna.address, 1);
  const payment = pay();
  const { address: ben } = controls.createAccount({ name: "Ben" }); // mines a block
  const ownProfile = controls.publish(anna.address, "userInfo", { n: "Anna" }); // from another device
  const height = controls.mine();
  await expect.poll(() => reported).toContain(ownProfile);
  await expect
    .poll(() => reported)
    .toEqual([
      `block ${height - 1}`,
      payment,
      `profile of ${ben}`,
      `block ${height}`,
      ownProfile,
      `profile of ${anna.address}`,
    ]);

  reported.length = 0;
  const current = platform.proxies.findIndex(({ port }) => port === api.get.current()!.port);
  await controls.stopProxy(current);
  const missed: string[] = [];
  for (let i = 0; i < 2; i++) {
    missed.push(pay());
    controls.mine();
  }
  const withJunk = ([block, ...notices]: unknown[]) => [block, null, ...notices];
  for (const proxy of [0, 1]) controls.lie(proxy, "getmissedinfo", withJunk);
  controls.delay("getmissedinfo", 300); // so that its answer repeats what the socket reports meanwhile
  await expect.poll(() => controls.calls.at(-1)!.call).toBe("getmissedinfo");
  const next = pay();
  controls.mine();
  await expect.poll(() => reported).toContain(missed[0]);
  const newestBlock = `block ${height + 3}`;
  const fromSocket = [newestBlock, next];
  // the answer also has the newest block, which may be reported again, and `next`, which may not
  const fromAnswer = [newestBlock, missed[1], missed[0]];
  expect(reported).toEqual([...fromSocket, ...fromAnswer]);
});

test("when everything goes through Tor, polls each minute instead of opening a socket", async () => {
  const { controls } = platform;
  await waitForRegistration();
  const height = controls.mine();
  await expect.poll(() => reported).toEqual([`block ${height}`]);
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  storeTorMode("always");
  onTestFinished(() => storeTorMode("neveruse"));
  await expect.poll(() => controls.calls.at(-1)!.call).toBe("getmissedinfo");
  const payment = controls.giveCoins(anna.address, 1);
  controls.mine();
  expect(client.isConnected()).toBe(false);
  vi.advanceTimersByTime(60_000);
  await expect.poll(() => reported).toContain(payment);
  expect(controls.calls.filter(({ call }) => call === "register")).toHaveLength(1);
});

test("connects to another proxy if the current one takes connections and never answers", async () => {
  client.stop();
  const silent = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void silent.close());
  await once(silent, "listening");
  const { port } = silent.address() as AddressInfo;
  await start([{ ...platform.proxies[0], port, wss: port }, platform.proxies[1]]); // the first is the current one
  await expect.poll(() => client.isConnected(), { timeout: 20_000 }).toBe(true);
});
