import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sitemessage } from "../../../toolkit/index";
import { alice, answerOf, boris, openHost } from "../../testHost";

vi.mock("../../../toolkit/index", async (original) => ({
  ...(await original<object>()),
  sitemessage: vi.fn(),
}));

let host: Awaited<ReturnType<typeof openHost>>;
const sdk = () => host.app.platform.sdk;
const callsOf = (method: string) => host.controls.calls.filter(({ call }) => call === method);
beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  host.signIn(alice);
});
afterEach(async () => {
  await host.end();
  vi.restoreAllMocks();
});

test("free coins are sent to new accounts only, and a failed request can be repeated", async () => {
  const { app, controls } = host;
  const ask = () => answerOf((done) => sdk().users.requestFreeMoney(done));
  expect(await ask()).toEqual([null]);
  const account = app.Actions.addAccount(alice.address);
  sdk().captcha.done = "solved";
  controls.fail("free/registration", { error: "captcha" });
  expect(await ask()).toEqual([null, expect.anything()]);
  expect(account.unspents.willChange).toBeNull();
  controls.answer("free/registration", { id: 7 });
  expect(await ask()).toEqual([true]);
  expect(callsOf("free/registration").at(-1)!.body).toMatchObject({ address: alice.address, captcha: "solved" });
  expect(account.unspents.willChange).toMatchObject({ id: 7, proxy: expect.any(String) });

  controls.createAccount({ secret: alice.privateKey, name: "alice" });
  expect(await ask()).toEqual([null]);
  expect(callsOf("free/registration")).toHaveLength(2);
});

test("accounts similar to the user's favourite one are recommended", async () => {
  const { activity, users } = sdk();
  const recommended = () => answerOf(users.getRecommendedAccounts);
  expect(await recommended()).toEqual([[]]);
  expect(callsOf("getrecommendedaccountbyaddress")).toEqual([]);
  const person = { name: "boris", address: boris.address, image: "i", subscribers_count: 1, subscribes_count: 1 };
  activity.add("like", "user", { id: boris.address, index: "boris", value: 5, ...person });
  host.controls.answer("getrecommendedaccountbyaddress", [{ address: "P1" }]);
  expect(await recommended()).toEqual([[{ address: "P1" }]]);
  expect(callsOf("getrecommendedaccountbyaddress")[0].body.parameters).toEqual([boris.address, "", [], "en", 15]);
  host.controls.fail("getrecommendedaccountbyaddress", { error: -32000 }, 2);
  expect(await recommended()).toEqual([[]]);
});

test("followed accounts get a higher score", async () => {
  const { controls } = host;
  for (const { privateKey } of [alice, boris]) controls.createAccount({ secret: privateKey, name: privateKey[0] });
  controls.publish(alice.address, "subscribe", { address: boris.address });
  controls.publish(boris.address, "subscribe", { address: alice.address });
  controls.mine();
  const { commonuserpoint, get } = sdk().users;
  await get([alice.address, boris.address]);
  expect(commonuserpoint(boris.address, host.app.hsdk.userInfo.getmy())).toBeCloseTo(16.1);
  expect(commonuserpoint("constructor")).toBeCloseTo(0.1);
});

test("if a cover can't be published, the user sees an error and the caller is notified once", async () => {
  host.controls.fail("getaccountsetting", { error: -32000 }, 4);
  const [error] = await answerOf((done) => sdk().users.setCover("https://images.example/1", done));
  expect(error).toMatchObject({ code: -32000 });
  expect(sitemessage).toHaveBeenCalledOnce();
});

const everything = () => {
  const { user, users, ustate, paidsubscription } = sdk();
  const calls: Record<string, (done: (...answer: any[]) => void) => unknown> = {
    state: ustate.me,
    "new state": ustate.meUpdate,
    lacking: (done) => ustate.canincrease({ template: "video" }, done),
    profile: user.get,
    "new profile": user.meUpdate,
    referral: user.subscribeRef,
    settings: (done) => user.accSetMy({ pin: "" }, done),
    price: (done) => paidsubscription.setcondition(1, done),
    cover: (done) => users.setCover("", done),
    somebody: (done) => users.getone(boris.address, done, true, true),
    owner: (done) => users.nameExist("boris", done),
    address: (done) => users.addressByName("boris", done),
    "may have coins": (done) => users.checkFreeMoney(boris.address, done),
    coins: users.requestFreeMoney,
    recommended: users.getRecommendedAccounts,
    deletion: (done) => user.deleteaccount().then(done, done),
  };
  return Object.entries(calls);
};

test.each<[string, () => void]>([
  ["a guest", () => host.signIn(null)],
  ["an account without a profile", () => {}],
  ["a user without a node", () => [0, 1].forEach(host.controls.stopNode)],
  [
    "a user whose browser blocks local storage",
    () => {
      const refuse = () => {
        throw new DOMException("forbidden", "SecurityError");
      };
      vi.stubGlobal("localStorage", { getItem: refuse, setItem: refuse, removeItem: refuse });
    },
  ],
])("every function calls back once for %s", async (_case, prepare) => {
  prepare();
  const answers: Record<string, number> = {};
  for (const [name, call] of everything())
    await new Promise<void>((done) => {
      void call(() => {
        answers[name] = (answers[name] ?? 0) + 1;
        done();
      });
    });
  await new Promise((done) => setTimeout(done, 100));
  expect(answers).toEqual(Object.fromEntries(everything().map(([name]) => [name, 1])));
});
