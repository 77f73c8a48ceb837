import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { alice, boris, openHost } from "../testHost";
import { Firebase, type PushClient } from "./pushTokens";
import { WSn } from "./socket";

type Push = Parameters<Parameters<PushClient["onMessage"]>[0]>[0];

let host: Awaited<ReturnType<typeof openHost>>;
let firebase: Firebase;
const listeners = { message: new Set<(push: Push) => void>(), token: new Set<(token: string) => void>() };
const receive = (push: Push) => listeners.message.forEach((listener) => listener(push));
const listen =
  <T>(to: Set<T>) =>
  (listener: T) => {
    to.add(listener);
    return () => void to.delete(listener);
  };
/** A fake of the phone's push plugin. */
const pushClient: PushClient = {
  isPermitted: async () => false,
  askPermission: async () => true,
  getToken: async () => "first",
  onToken: listen(listeners.token),
  onMessage: listen(listeners.message),
  unregister: vi.fn(async () => {}),
};
const asked = () =>
  host.controls.calls
    .filter(({ call }) => /^firebase\/(set|revokedevice)$/.test(call))
    .map(({ node, call, body }) => [node, call.slice(9), body.token]);

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  const { app, controls, signIn } = host;
  vi.stubGlobal("cordova", {});
  vi.stubGlobal("BuildInfo", { packageName: "app" });
  signIn(alice);
  Object.assign(app, { appready: true, pushClient });
  app.options.device = "device";
  controls.answer("info", { info: { firebase: { useNotifications: true, inited: true } } }, Infinity);
  controls.answer("firebase/info", { id: "other,app" }, Infinity);
  for (const path of ["mytokens", "set", "settings", "revokedevice"]) controls.answer(`firebase/${path}`, {}, Infinity);
  app.platform.ws = new WSn(app.platform);
  firebase = app.platform.firebase = new Firebase(app.platform);
});
afterEach(async () => {
  firebase.destroy();
  await host.end();
  vi.restoreAllMocks();
});

test("the device is registered at the last available proxy, again for a new token, until the user signs out", async () => {
  const { controls, app } = host;
  await controls.stopProxy(1);
  firebase.init();
  await expect.poll(asked).toEqual([["node-a", "set", "first"]]);
  const [{ body }] = controls.calls.filter(({ call }) => call === "firebase/set");
  expect(body).toMatchObject({ device: "device", id: "app", settings: { t: true, web: false } });
  listeners.token.forEach((listener) => listener("second"));
  const renewed = [
    ["node-a", "revokedevice", undefined],
    ["node-a", "set", "second"],
  ];
  await expect.poll(() => asked().slice(1)).toEqual(renewed);
  app.platform.sdk.usersettings.save();
  await expect.poll(() => controls.calls.map(({ call }) => call)).toContain("firebase/settings");

  await firebase.revokeall();
  expect(asked().at(-1)).toEqual(["node-a", "revokedevice", undefined]);
  expect(await firebase.isFirebaseConfigured()).toBe(false);
  app.platform.clear();
  expect([listeners.message.size, listeners.token.size]).toEqual([0, 0]);
});

test("the next account revokes the registrations that the last one has left", async () => {
  const { app, signIn } = host;
  firebase.init();
  await expect.poll(asked).toEqual([["node-b", "set", "first"]]);
  signIn(boris);
  app.platform.clear();
  firebase = app.platform.firebase = new Firebase(app.platform);
  firebase.init();
  const revoked = ["node-a", "node-b"].map((node) => [node, "revokedevice", undefined]);
  await expect.poll(() => asked().slice(1)).toEqual([...revoked, ["node-b", "set", "first"]]);
});

test("a token that arrives after the sign-out is ignored", async () => {
  let give!: (token: string) => void;
  const getToken = vi.spyOn(pushClient, "getToken").mockReturnValue(new Promise((done) => (give = done)));
  firebase.init();
  await vi.waitFor(() => expect(getToken).toHaveBeenCalled());
  firebase.destroy();
  give("late");
  await new Promise((done) => setTimeout(done));
  expect([listeners.message.size, listeners.token.size]).toEqual([0, 0]);
});

test("a push message becomes a notification, and a tap on it opens its page", async () => {
  const { app } = host;
  const { load } = app.nav.api;
  const go = (app.nav.api.go = vi.fn());
  const notifications = vi.spyOn(app.platform.ws!, "messageHandler").mockImplementation(() => {});
  await new Promise((done) => firebase.prepare(done));
  await new Promise((done) => firebase.prepare(done)); // must not add a second listener
  receive({ data: { msg: "event" } });
  await expect.poll(() => notifications.mock.calls).toEqual([[{ msg: "event" }]]);
  expect([load, go].map((opened) => vi.mocked(opened).mock.calls.length)).toEqual([0, 0]);

  receive({ tap: 1, json: JSON.stringify({ url: "/index?s=post&commentid=comment" }) });
  await expect.poll(() => vi.mocked(load).mock.calls).toHaveLength(1);
  const reply = { answerid: "comment", parentid: "", noaction: true };
  expect(load).toHaveBeenCalledWith(
    expect.objectContaining({ href: "post?s=post", essenseData: { share: "post", reply } }),
  );
  receive({ tap: 1, json: JSON.stringify({ url: "/userpage?id=wallet" }) });
  receive({ tap: 1 });
  await expect.poll(() => go.mock.calls.map(([{ href }]) => href)).toEqual(["wallet", "notifications"]);
});
