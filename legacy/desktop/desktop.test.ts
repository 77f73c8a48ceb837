/*
 * Checks how the page talks to a desktop shell, and what happens without one. Each test first
 * calls `load`, which installs a fake shell, or none, and imports the modules afresh. Requests
 * then go through the shell's `send`, which records them and emits the prepared replies, while
 * ticks and socket blocks are emitted by hand. Two tests end by checking that no listener is left
 * on the shell.
 */
import { afterEach, expect, test, vi } from "vitest";
import { Shell } from "./testShell";

/**
 * The global is stubbed and the module cache cleared before the import, so that the modules are
 * evaluated anew with this test's shell and not with that of an earlier test.
 */
async function load(desktopIpc?: Shell) {
  vi.stubGlobal("desktopIpc", desktopIpc);
  vi.resetModules();
  return import("./index");
}
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const user = { getstate: () => 1, signature: () => "signed" };

test("requests to the local proxy are signed, and answers are matched by id", async () => {
  const shell = new Shell();
  const { System16 } = await load(shell);
  const system = new System16({ user }, null, true);
  system.listen();
  shell.replies = {
    "/rpc/*": { data: 5 },
    "/ping": { error: "x" },
    "get.settings": { error: "", data: { a: 1 } },
  };
  expect(await system.rpc("getnodeinfo", [1])).toBe(5);
  await expect(system.fetch("ping")).rejects.toBe("x");
  expect(await system.api.get.settings()).toEqual({ a: 1 });
  expect(shell.sent).toMatchObject([
    { path: "/rpc/*", data: { method: "getnodeinfo", parameters: [1], options: {}, signature: "signed" } },
    { path: "/ping", data: { signature: "signed" } },
    { action: "get.settings", data: { signature: "signed" } },
  ]);

  // A socket message has neither a path nor an action, so the fake shell looks up its reply under
  // "socket".
  shell.replies.socket = { data: "sent" };
  expect(await system.wsssend("subscribe")).toBe("sent");
  expect(shell.sent.at(-1)).toMatchObject({ wss: true, data: "subscribe" });

  const listener = vi.fn();
  system.clbks.tick.view = listener;
  // The second tick repeats the settings of the first, wrapped in `data`, so it isn't new. The
  // third has empty settings, which differ from `{ a: 1 }` and count as new again.
  const ticks = [{ settings: { a: 1 }, state: {} }, { data: { settings: { a: 1 } } }, { settings: {} }];
  for (const tick of ticks) shell.emit("proxy-message-tick", {}, tick);
  expect(listener.mock.calls.map(([, , hasNewSettings]) => hasNewSettings)).toEqual([true, false, true]);

  const [onmessage, onclose] = [vi.fn(), vi.fn()];
  Object.assign(system.wssdummy, { onmessage, onclose });
  shell.emit("wssdummy", {}, "block");
  system.wssdummy.close();
  system.wssdummy.close();
  // Comes after the close, so it must not reach `onmessage`, which has just the first "block". The
  // second `close` must not call `onclose` again.
  shell.emit("wssdummy", {}, "block");
  expect([onmessage.mock.calls, onclose.mock.calls]).toEqual([[["block"]], [[]]]);

  system.stop();
  expect(shell.eventNames()).toEqual([]);
});

test("the local proxy is used when no other one answers", async () => {
  const shell = new Shell();
  await load(shell);
  // Imported after `load`, since an earlier import would bring modules from before the cache was
  // cleared.
  const { Api } = await import("#entities/platform/node/index");
  shell.replies = {
    "get.settings": { data: { server: { ports: { https: 8899, wss: 8099 } } } },
    "/ping": { error: "not yet" },
    "/nodes/canchange": { data: {} },
    "/rpc/*": { data: { height: 9 } },
  };
  const api = new Api({ options: {}, user });
  await api.init();
  await api.changeProxyIfNeedWithDirect();
  expect(await api.rpc("getnodeinfo")).toEqual({ height: 9 });

  const { proxy, dummy, url } = await api.get.currentwss();
  expect([proxy.id, dummy, url]).toEqual(["localhost:8899:8099", proxy.system.wssdummy, undefined]);
  const listener = vi.fn();
  proxy.clbks.tick.view = listener;
  // The repeated state is reported with false as not new. The tick without a state doesn't reach
  // the listener, hence two calls for three ticks.
  for (const state of [{ a: 1 }, { a: 1 }, undefined]) shell.emit("proxy-message-tick", {}, { state });
  expect(listener.mock.calls).toEqual([
    [{ a: 1 }, true],
    [{ a: 1 }, false],
  ]);

  api.removeproxy(proxy.id);
  expect(api.get.direct()).toBe(proxy);
  api.destroy();
  expect(shell.eventNames()).toEqual([]);
});

test("a request without an answer fails after the proxy timeout", async () => {
  const { IpcBridge } = await load(new Shell());
  vi.useFakeTimers();
  const asked = new IpcBridge().listen().request("autoLaunchIsEnabled");
  // The expectation is attached before the clock moves. Otherwise the promise would reject while
  // nothing handles it, and the test run would report an unhandled rejection.
  const failure = expect(asked).rejects.toEqual({ code: 2000 });
  await vi.advanceTimersByTimeAsync(30_000);
  await failure;
});

test("without a desktop shell, a proxy is managed over the network", async () => {
  const { IpcBridge, System16 } = await load();
  const fetchauth = vi.fn(async () => "done");
  const system = new System16({ user }, { fetchauth }, true);
  system.listen();
  expect(await system.request("restart")).toBe("done");
  expect(fetchauth).toHaveBeenCalledExactlyOnceWith("manage", { action: "restart", data: {} });
  await expect(system.rpc("getnodeinfo")).rejects.toThrow("desktop shell");
  expect(new IpcBridge().listen().request("autoLaunchIsEnabled")).toBeUndefined();
});
