import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Broadcaster } from "#features/transport/worker/broadcaster";
import { alice, answerOf, boris, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  host = await openHost();
  host.controls.autoMine(false);
  host.signIn(alice);
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => host.end());

const sdk = () => host.app.platform.sdk;
const lastParameters = (method: string) => host.controls.calls.findLast(({ call }) => call === method)!.body.parameters;

test("collections are loaded by id and by author, and errors are reported", async () => {
  const record = { txid: "c1", address: boris.address, c: "Birds%20and%20cats", contentIds: ["a"] };
  const { load } = sdk().collections;
  host.controls.answer("getcollectionsbyids", [record]);
  expect(await answerOf((done) => load.byid("c1", done))).toMatchObject([{ caption: "Birds and cats" }]);
  host.controls.answer("getcollectionsbyids", {});
  expect(await answerOf((done) => load.byid("c2", done))).toEqual([null, "collectionNotFound"]);
  host.controls.answer("getprofilecollections", [record]);
  expect(await answerOf((done) => load.profile(boris.address, done))).toMatchObject([{ contents: [{ txid: "c1" }] }]);
  expect(lastParameters("getprofilecollections")).toEqual([0, "", 100, "", [], [], [], [], [], "", boris.address]);
  host.controls.fail("getprofilecollections", { error: -32000 }, 2);
  expect(await answerOf((done) => load.profile(alice.address, done))).toMatchObject([[], { code: -32000 }]);
});

test("mini-apps are requested once the application is ready", async () => {
  host.controls.answer("getapps", [{ id: "maps" }], Infinity);
  host.app.appready = true;
  expect(await sdk().miniapps.getbyid("maps")).toEqual({ id: "maps" });
  expect(lastParameters("getapps")).toMatchObject({ id: "maps", pageSize: 20, orderBy: "height", tags: [] });
});

test("network statistics are recorded once, and their number is limited", async () => {
  const page = new Broadcaster("ServiceWorker");
  const worker = new Broadcaster("ServiceWorker");
  vi.stubGlobal("swBroadcaster", page);
  const { broadcaster } = sdk();
  broadcaster.init();
  await answerOf(broadcaster.init);
  const listener = vi.fn();
  broadcaster.clbks.test = listener;
  for (let n = 0; n < 602; n++) worker.send("network-stats", { status: "success", bytesLength: n });
  await vi.waitFor(() => expect(listener).toHaveBeenCalledTimes(602));
  expect([broadcaster.history.length, broadcaster.history[0].bytesLength]).toEqual([502, 100]);
});

test("the step of a registration is kept after a reload, a sign-out and in other tabs", () => {
  const { registrations } = sdk();
  const info = vi.fn();
  host.app.Logger = { info, error: info };
  registrations.add("Znew", 2);
  expect(registrations.showprivate("Znew")).toBe(false);
  registrations.add("Znew", 3);
  expect(info.mock.lastCall![0]).toMatchObject({ actionSubType: "COINS_REQUEST_SENT" });
  expect(JSON.stringify(info.mock.calls)).not.toContain("Znew");
  host.app.platform.clear();
  registrations.add("Zother");
  registrations.load();
  expect([registrations.showprivate("Znew"), registrations.showprivate("Zother")]).toEqual([true, false]);

  host.stored.set(`needshowkey_${alice.address}`, "true");
  registrations.donotshowprivate("Znew");
  expect([registrations.showprivate("Znew"), registrations.value("Znew")]).toEqual([false, 0]);
  expect(host.stored.get(`needshowkey_${alice.address}`)).toBe("true"); // another reminder is not changed
  registrations.remove("Znew");
  expect(registrations.storage).toEqual({ Znewrm: true, Zother: true });
});
