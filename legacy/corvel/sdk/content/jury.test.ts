import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { alice, openHost } from "../../testHost";

vi.mock("../../../toolkit/index", async (original) => ({
  ...(await original<object>()),
  sitemessage: vi.fn(),
  successCheck: vi.fn(),
}));

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  host = await openHost();
  host.controls.autoMine(false);
  host.controls.createAccount({ secret: alice.privateKey, name: "Alice" });
  host.signIn(alice);
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => host.end());

const jury = () => host.app.platform.sdk.jury;
const count = () => new Promise<number>((done) => jury().getcountforme(done));

test("a jury member's verdict is published, and the case is no longer counted", async () => {
  await host.app.Actions.prepare();
  await host.app.Actions.addAccount(alice.address).updateUnspents();
  host.controls.answer("getjuryassigned", [{ id: "case" }, { id: "other" }], Infinity);
  expect(await count()).toBe(0); // she is not a jury member yet
  host.controls.answer("getuserstate", { badges: ["moderator"] });
  await host.app.hsdk.userState.load(alice.address, true);
  expect(await count()).toBe(2);
  const action = await jury().sendverdict({ id: "case" }, null);
  expect([action.transaction, action.object.export()]).toEqual([expect.any(String), { s2: "case", i1: 0 }]);
  expect(await count()).toBe(1);
});

test("nothing is sent without a case or a verdict, and the count is 0 on errors", async () => {
  await expect(jury().sendverdict({ id: "case" })).rejects.toBe("network");
  await expect(jury().sendverdict(null, 1)).rejects.toBe("network");
  expect(host.app.Actions.getAccounts()).toEqual({});
  host.controls.fail("getjuryassigned", { error: -32000 });
  expect(await jury().getjuryassigned(alice.address)).toEqual([]);
});
