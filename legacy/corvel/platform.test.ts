import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { alice, boris, openHost } from "./testHost";

/** Without a page, `sitemessage` would throw when a request that outlives its test reports an error. */
vi.mock("../toolkit/index", async (original) => ({ ...(await original<object>()), sitemessage: vi.fn() }));

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
});
afterEach(async () => {
  await host.end();
  vi.restoreAllMocks();
});

const prepared = () => {
  const answers: unknown[][] = [];
  return new Promise<unknown[][]>((done) =>
    host.app.platform.prepare((...answer) => {
      answers.push(answer);
      setTimeout(done, 50, answers); // enough time for a wrong second callback
    }),
  );
};
const once = [[undefined]];

test("a start calls back once, for guests and for signed-in users, whose account is added to the queue", async () => {
  const { app, controls } = host;
  controls.shiftClock(30);
  expect(await prepared()).toEqual(once);
  expect(app.Actions.getAccounts()).toEqual({});
  const { currentBlock, currentTime } = app.platform;
  expect(currentBlock).toBe(controls.mine(0));
  expect(currentTime()).toBeCloseTo(Date.now() / 1000 + 30, -1);
  host.signIn(alice);
  expect(await prepared()).toEqual(once);
  expect(Object.keys(app.Actions.getAccounts())).toEqual([alice.address]);
});

test.each(["answered", "pending"])(
  "the balance includes all wallet addresses, even if an earlier request for it is %s",
  async (state) => {
    const { app, controls } = host;
    host.signIn(alice);
    const wallet = app.platform.sdk.address.wallet(3).address!;
    controls.giveCoins(alice.address, 100);
    controls.giveCoins(wallet, 7);
    controls.mine();
    const account = () => app.Actions.addAccount(alice.address);
    const prepare = app.Actions.prepare.bind(app.Actions);
    vi.spyOn(app.Actions, "prepare").mockImplementation(async () => {
      await prepare();
      const asked = account().updateUnspents();
      if (state === "answered") await asked;
    });
    await prepared();
    await vi.waitFor(() => expect(account().actualBalance([alice.address, wallet]).total).toBe(107));
  },
);

test.each([1, 2])("a start also calls back once if %i of two proxies are down", async (count) => {
  const { app, controls, signIn } = host;
  signIn(alice);
  for (let proxy = 0; proxy < count; proxy++) await controls.stopProxy(proxy);
  app.api.destroy();
  await app.api.initIf(); // simulates a page without any connection
  expect(await prepared()).toEqual(once);
  expect(app.platform.currentBlock > 0).toBe(count < 2);
});

test("a module that never calls back doesn't block the start", async () => {
  const { setTimeout: wait } = globalThis;
  const soon = (run: () => void, ms?: number, ...rest: []) => wait(run, ms === 15_000 ? 200 : ms, ...rest);
  vi.spyOn(globalThis, "setTimeout").mockImplementation(soon as typeof setTimeout);
  host.signIn(alice);
  host.app.platform.sdk.addresses.init = () => {};
  expect(await prepared()).toEqual(once);
  expect(console.warn).toHaveBeenCalledWith("[corvel]", "addresses", expect.any(Error));
});

test("a start calls back and stops its timers when another account signs in", async () => {
  const { platform, Actions } = host.app;
  host.signIn(alice);
  const former = prepared();
  host.signIn(boris);
  const restarted = new Promise<void>((done) => platform.restart(() => done()));
  expect(await former).toEqual(once);
  await restarted;
  expect(Object.keys(Actions.getAccounts())).toEqual([boris.address]);
  const { addresses } = platform.sdk.addresses.storage;
  expect(addresses).toHaveLength(10);
  host.signIn(null);
  platform.clear();
  expect(platform.sdk.addresses.storage.addresses).toEqual([]);
});

test("times are based on the chain's clock and formatted in local time", () => {
  const { platform } = host.app;
  platform.timeDifference = 60;
  expect(platform.currentTime(new Date(5900))).toBe(65);
  const local = new Date(Date.UTC(2024, 0, 2, 11, 59)).toTimeString().slice(0, 5);
  expect(platform.convertUTCSS("20240102120000")).toBe(`2024 JAN 02, ${local}`);
});

test("test accounts get additional features", () => {
  const { app } = host;
  const { platform } = app;
  platform.testaddresses.push(alice.address);
  platform.testchataddresses.push(boris.address);
  const seen = [alice, boris, null].map((account) => {
    host.signIn(account);
    platform.checkfeatures();
    return [platform.istest(), platform.enablePeertube, app.user.features!.telegram];
  });
  platform.testaddresses.pop();
  platform.testchataddresses.pop();
  expect(seen).toEqual([
    [true, true, 0],
    [undefined, false, 1],
    [undefined, false, 0],
  ]);
});

test("a start with errors is repeated once, and then the page is reloaded", async () => {
  const { app } = host;
  const { platform } = app;
  const errors = { state: { network: true }, clear: () => void (errors.state = {} as never) };
  Object.assign(app, { errors, reload: vi.fn(({ clbk }: { clbk(): void }) => clbk()) });
  host.signIn(alice);
  await prepared();
  expect(platform.loadingWithErrors).toBe(true);
  const second = vi.fn();
  await new Promise<void>((done) => {
    platform.appstateclbk(done);
    platform.appstate(second); // ignored, since a restart is already running
  });
  expect([platform.loadingWithErrors, second.mock.calls]).toEqual([false, []]);
  expect(app.reload).toHaveBeenCalledOnce();
});

test("every error code has a text, and unknown ones are shown as network errors", () => {
  const { errorHandlerSimple, errorHandler } = host.app.platform;
  const texts = [
    13,
    "13",
    { code: 999 },
    "constructor",
    "proxymain",
    "actions_noinputs",
    "htlclock",
    { code: -26, error: { message: "x" } },
  ];
  expect(texts.map((key) => errorHandlerSimple(key))).toEqual([
    "e13260",
    "e13260",
    "e13230",
    "e13230",
    "e13231 / 2",
    "actions_noinputs",
    expect.stringContaining("newest block"),
    "x",
  ]);
  expect(errorHandler("1")).toBe("checkScoreErrorLight");
});
