import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Transaction } from "#entities/platform/records/index";
import { alice, boris, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
const now = () => Math.floor(Date.now() / 1000);
const DAY = 86_400;

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  host.signIn(alice);
  await host.app.platform.sdk.node.get.timepr();
});
afterEach(() => host.end());

const priced = (price: number) =>
  host.controls.answer("getaccountsetting", { d: JSON.stringify({ paidsubscription: price }) }, 2);
const paid = (...payments: [coins: number, daysAgo: number][]) =>
  host.controls.answer(
    "getfromtotransactions",
    payments.map(([coins, days]) => ({ amount: Math.round(coins * 1e8), time: now() - days * DAY })),
    2,
  );
const check = () => host.app.platform.sdk.paidsubscription.checkvisibilityStrong(boris.address, true) as Promise<any>;
const daysUntil = (until: Date) => Math.round((until.getTime() / 1000 - now()) / DAY);

test.each<[price: number, payments: [number, number][], days: number]>([
  [10, [[10, 0]], 31],
  [10, [[20, 10]], 21],
  [
    0.07,
    [
      [0.03, 1],
      [0.04, 2],
    ],
    29,
  ],
  [0.29, [[0.29 * 5.5, 0]], 183],
])("the exact price of %d coins gives access to the posts: %o", async (price, payments, days) => {
  priced(price);
  paid(...payments);
  const entry = await check();
  expect([entry.result, daysUntil(entry.until)]).toEqual(["paid_success", days]);
});

test("posts are hidden without a payment, and an error is cached until a forced check", async () => {
  priced(10);
  paid([9.99999999, 1]);
  expect(await check()).toMatchObject({ result: "paid", until: 0, balance: { "1m": -0.00000001 } });
  const { paidsubscription } = host.app.platform.sdk;
  host.controls.fail("getfromtotransactions", { error: -32000 }, 3);
  const fail = await paidsubscription.checkvisibilityStrong(boris.address, true);
  expect(fail).toHaveProperty("error");
  expect(await paidsubscription.checkvisibilityStrong(boris.address)).toBe(fail);
});

test("a check that runs during a change of account is stored for the account that started it", async () => {
  priced(10);
  paid([10, 1]);
  const listener = vi.fn();
  const { paidsubscription } = host.app.platform.sdk;
  paidsubscription._clbks.updatepaiddata.view = listener;
  const checking = check();
  host.signIn(boris);
  await checking;
  expect(paidsubscription.checkvisibilityCache(boris.address)).toBeUndefined();
  expect(listener).not.toHaveBeenCalled();
  host.signIn(alice);
  expect(paidsubscription.checkvisibilityCache(boris.address)).toMatchObject({ result: "paid_success" });
});

test("half the price isn't enough, and pending payments count until a new check", async () => {
  const { app, controls } = host;
  controls.autoMine(false);
  controls.giveCoins(alice.address, 100);
  controls.mine();
  await app.Actions.prepare();
  const { checkvisibilityStrong, checkvisibilityCache } = app.platform.sdk.paidsubscription;
  const pay = async () => {
    const payment = new Transaction();
    payment.source.set([alice.address]);
    payment.reciever.set([{ address: boris.address, amount: 5 }]);
    const action = app.Actions.addAction(alice.address, payment);
    await action.processingWithIteractions(true);
    return action;
  };
  const ask = () => {
    priced(10);
    return checkvisibilityStrong(boris.address);
  };
  await pay();
  controls.mine();
  expect(await ask()).toMatchObject({ result: "paid", balance: { "1m": -5 } });
  const second = await pay();
  expect(await ask()).toMatchObject({ result: "paid_success" });
  expect(checkvisibilityCache(boris.address)).toMatchObject({ result: "paid_success" });
  second.reject("actions_rejectedFromNodes_ignore");
  expect(checkvisibilityCache(boris.address)).toBeUndefined();
  expect(await ask()).toMatchObject({ result: "paid" });
});

test("payments are compared with the current price, and an invalid price is not published", async () => {
  priced(10);
  paid([10, 1]);
  expect(await check()).toMatchObject({ result: "paid_success", value: 10 });
  priced(20);
  expect(await check()).toMatchObject({ result: "paid", value: 20 });

  const { setcondition } = host.app.platform.sdk.paidsubscription;
  const publish = vi.spyOn(host.app.platform.sdk.user, "accSetMy").mockImplementation((_, done) => done?.(null, {}));
  const errorHandler = vi.spyOn(host.app.platform, "errorHandler").mockReturnValue("");
  const set = (price: string | number | null) => new Promise((done) => setcondition(price, done));
  for (const price of ["10,5", -3, "ten", Infinity]) expect(await set(price)).toBe("11");
  expect(errorHandler).toHaveBeenCalledTimes(4);
  for (const price of ["10.5", 0, null]) expect(await set(price)).toBeNull();
  expect(publish.mock.calls.map(([{ paidsubscription }]) => paidsubscription)).toEqual([10.5, 0, 0]);
});
