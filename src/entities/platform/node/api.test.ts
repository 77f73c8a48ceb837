import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { accountFromKey, signRequest } from "../../../../devnet/accounts";
import { startPlatform, type Platform } from "../../../../devnet/platform/index";
import { sleep } from "#shared/lib/async/timeout";
import { Api, ProxyRequest, txidnodestorage } from "./index";
import { readNodeInfo } from "./nodeInfo";

const alice = accountFromKey("a1".repeat(32));
let platform: Platform;
let api: Api;
const apiHandlers = { success: vi.fn(), error: vi.fn() };

beforeEach(async () => {
  vi.clearAllMocks();
  const stored = new Map<string, string>();
  const getItem = (key: string) => stored.get(key) ?? null;
  vi.stubGlobal("localStorage", { getItem, setItem: (key: string, value: string) => void stored.set(key, value) });
  platform = await startPlatform();
  const user = { getstate: () => 1, signature: (scope?: string) => signRequest(alice, scope || undefined) };
  api = new Api({ options: { listofproxies: platform.proxies }, user, apiHandlers });
  await api.initIf();
  await api.wait.ready();
});
afterEach(() => platform.close());

const currentProxy = () => platform.proxies.findIndex(({ port }) => port === api.get.current()!.port);

test("switches to the other proxy when the current one stops, and back when that one stops", async () => {
  const { controls } = platform;
  const first = currentProxy();
  const second = 1 - first;
  await controls.stopProxy(first);
  expect(readNodeInfo(await api.rpc("getnodeinfo")).height).toBeGreaterThan(0);
  await expect.poll(currentProxy).toBe(second);

  expect(localStorage.getItem("currentproxy")).toBe(api.get.current()!.id);

  await controls.startProxy(first);
  await controls.stopProxy(second);
  vi.setSystemTime(Date.now() + 121_000); // the results of the last pings have expired
  expect(readNodeInfo(await api.rpc("getnodeinfo")).height).toBeGreaterThan(0);
  await expect.poll(currentProxy).toBe(first);

  await controls.stopProxy(first);
  await expect(api.rpc("getnodeinfo")).rejects.toBeInstanceOf(TypeError);
  expect(apiHandlers.error).toHaveBeenCalledExactlyOnceWith({ rpc: true });
  vi.useRealTimers();
});

test("starts with a proxy that responds", async () => {
  const [silent, ready] = platform.proxies.map(({ host, port, wss }) => `${host}:${port}:${wss}`);
  await platform.controls.stopProxy(0);
  localStorage.setItem("currentproxy", silent);
  const late = new Api({ options: { listofproxies: platform.proxies }, user: {} });
  await late.init();
  expect(late.get.currentstring()).toBe(silent);
  await expect.poll(() => late.get.currentstring()).toBe(ready);
});

test("the first call builds the list of proxies", async () => {
  const early = new Api({ options: { listofproxies: platform.proxies }, user: {} });
  expect(readNodeInfo(await early.rpc("getnodeinfo")).height).toBeGreaterThan(0);
});

test("a failing node is replaced by another, but not a pinned one", async () => {
  const { controls } = platform;
  const node = api.get.current()!.current!.key;
  controls.stopNode(node === "node-a" ? 0 : 1);
  await api.rpc("getnodeinfo");
  expect(api.get.current()!.current!.key).not.toBe(node);
  await expect(api.rpc("getnodeinfo", [], { rpc: { fnode: node } })).rejects.toMatchObject({ code: 700 });
});

test("a call that one proxy refuses is sent to another", async () => {
  const { controls } = platform;
  const current = currentProxy();
  controls.lie(current, "getnodeinfo", () => Promise.reject({ code: -32000 }));
  expect(readNodeInfo(await api.rpc("getnodeinfo")).height).toBeGreaterThan(0);
  await expect(api.rpc("getnodeinfo", [], { proxy: api.get.current()!.id })).rejects.toBeTruthy();
  expect(currentProxy()).toBe(current);
});

test("when a proxy is slow, a second one is asked, and the first answer counts", async () => {
  const { controls } = platform;
  const current = currentProxy();
  const answers = (ms: number) => () => sleep(ms).then(() => ms);
  const ask = async ([first, second]: number[], method: string) => {
    controls.lie(current, method, answers(first));
    controls.lie(1 - current, method, answers(second));
    return api.rpc(method);
  };
  expect(await Promise.all([ask([4000, 3000], "getnodeinfo"), ask([15_000, 100], "estimateSmartFee")])).toEqual([
    4000, 100,
  ]);
});

test("errors are passed on as the node or the proxy returned them", async () => {
  const { controls } = platform;
  const request = new ProxyRequest({ options: {}, user: {} }, {});
  const base = api.get.current()!.url.https();
  controls.fail("txunspent", { error: -26 }, 2);
  controls.fail("getnodeinfo", { status: 261 }, 2);
  controls.hang("ping");
  await expect(api.rpc("txunspent", [[alice.address]])).rejects.toMatchObject({ code: -26 });
  await expect(api.rpc("getnodeinfo")).rejects.toEqual({ code: 261 });
  await expect(request.fetch(base, "ping", {}, { timeout: 50 })).rejects.toEqual({ code: 2000 });
  await expect(api.rpc("")).rejects.toBe("method");
  await expect(api.rpc("getnodeinfo", [], { proxy: "nowhere:1:2" })).rejects.toBe("proxy");
  controls.fail("txunspent", { error: -26 });
  await expect(api.rpc("txunspent", [[alice.address]], { once: true })).rejects.toMatchObject({ code: -26 });
});

test("requests for a captcha and free coins are signed for the proxy with the faucet", async () => {
  platform.controls.fixCaptcha("KAVRO");
  const { id: proxy } = await api.get.proxywithwallet();
  const { id } = await api.fetchauth("captcha", { captcha: null }, { proxy });
  await api.fetchauth("makecaptcha", { captcha: id, text: "KAVRO", angles: null }, { proxy });
  await api.fetchauth("free/balance", { address: alice.address, captcha: id, key: "registration" }, { proxy });
  platform.controls.mine();
  expect(await api.rpc("txunspent", [[alice.address], 1, 9999999])).toHaveLength(5);

  platform.controls.fail("info", {}, Infinity);
  await expect(api.get.proxywithwallet()).rejects.toBe("noproxywithwallet");
  platform.controls.clearFaults();
});

test("remembers which node accepted a transaction", async () => {
  const answer = Response.json({ data: "T", node: "N" });
  const request = vi.spyOn(globalThis, "fetch").mockResolvedValue(answer);
  expect(await api.rpc("sendrawtransaction", ["00"])).toBe("T");
  expect(txidnodestorage).toMatchObject({ T: "N" });
  request.mockRestore();
});

test("stores added proxies and the chosen one for the next start", async () => {
  const app = { options: { listofproxies: platform.proxies.slice(0, 1) }, user: {} };
  const added = platform.proxies[1];
  const before = new Api(app);
  await before.init();
  const { id } = before.addproxy(added)!;
  expect(before.addproxy(added)).toBeUndefined();
  await before.set.current(id);
  before.set.fixednode("node-b");

  const after = new Api(app);
  await after.init();
  expect(after.get.currentstring()).toBe(id);
  expect((await after.get.currentwss()).url).toBe(`ws://127.0.0.1:${added.wss}`);
  expect(readNodeInfo(await after.rpc("getnodeinfo")).height).toBeGreaterThan(0);
  const asked = platform.controls.calls.findLast(({ call }) => call === "getnodeinfo");
  expect(asked!.body.options).toEqual({ node: "node-b" });

  after.removeproxy(id);
  after.set.fixednode(null);
  const last = new Api(app);
  await last.init();
  expect(last.get.proxies()).toHaveLength(1);
  expect(last.get.current()).toBeDefined();
  expect(last.get.fixednode()).toBeUndefined();
});
