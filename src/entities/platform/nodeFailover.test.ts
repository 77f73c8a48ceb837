import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { startPlatform, type Platform } from "../../../devnet/platform/index";
import { callNodeWithFailover, configureNodes } from "./nodeFailover";

let platform: Platform;
beforeAll(async () => {
  platform = await startPlatform();
  configureNodes(platform.proxies);
});
afterEach(() => void vi.useRealTimers());
afterAll(() => platform.close());

/** Which proxies were reached, in their order. */
async function reached(call: Promise<unknown>): Promise<string[]> {
  const before = platform.controls.calls.length;
  await call;
  return platform.controls.calls.slice(before).map(({ node }) => node);
}
const ask = () => callNodeWithFailover({ method: "getnodeinfo" });

test("switches to the other proxy when one fails, and back only when that one fails too", async () => {
  const { controls } = platform;
  vi.useFakeTimers({ toFake: ["Date"] });
  expect(await reached(ask())).toEqual(["node-a"]);
  await controls.stopProxy(0);
  expect(await reached(ask())).toEqual(["node-b"]);
  await controls.startProxy(0);
  expect(await reached(ask())).toEqual(["node-b"]);

  await controls.stopProxy(1);
  expect(await reached(ask())).toEqual(["node-a"]); // still cut off, but nobody else is left
  await controls.stopProxy(0);
  await expect(ask()).rejects.toThrow(/all nodes failed for \/rpc\/getnodeinfo: http:\S+ .+; http:\S+ /);

  await Promise.all([controls.startProxy(0), controls.startProxy(1)]);
  controls.fail("getnodeinfo", { status: 503 });
  expect(await reached(ask())).toEqual(["node-a", "node-b"]);
  vi.advanceTimersByTime(30_001);
  expect(await reached(ask())).toEqual(["node-b"]); // the last that answered stays the first
});

test("a refused call is not sent to another proxy", async () => {
  platform.controls.fail("getnodeinfo", { status: 500 });
  const before = platform.controls.calls.length;
  await expect(ask()).rejects.toThrow(/non-retriable HTTP 500 from \S+\/rpc\/getnodeinfo$/);
  expect(platform.controls.calls).toHaveLength(before + 1);
});
