import { afterEach, expect, test, vi } from "vitest";
import { Shell } from "../../../desktop/testShell";
import type { Platform } from "../../platform";

afterEach(() => vi.unstubAllGlobals());

test("answers and changes of the shell's proxy are reported, and its form shows disabled settings", async () => {
  const shell = new Shell();
  vi.stubGlobal("desktopIpc", shell);
  const { DesktopSettings } = await import("./desktopSettings");
  const module = new DesktopSettings({ app: { localization: { e: (key: string) => key } } } as unknown as Platform);
  module.init();
  shell.replies = { start: { data: 1 }, stop: { error: "no" } };
  const ask = (action: string) =>
    new Promise((done) => module.request(action, {}, (error, result) => done([error, result])));
  expect(await Promise.all([ask("start"), ask("stop")])).toEqual([
    [null, 1],
    ["no", undefined],
  ]);

  const listener = vi.fn();
  module.clbks.tick.view = listener;
  for (const data of [{ a: 1 }, { a: 1 }, undefined]) shell.emit("proxy-message-tick", {}, { data });
  expect(listener.mock.calls).toEqual([
    [{ a: 1 }, true],
    [{ a: 1 }, false],
    [{}, true],
  ]);

  const { c, o } = module.proxy.settings.compose({ captcha: false, ports: { https: 8899 } });
  expect([o.captchaEnable.value, o.iplimiterEnable.value, o.serverPortHttps.value]).toEqual([false, true, 8899]);
  expect(c.other.options).toHaveLength(3);
  module.destroy();
  expect(shell.eventNames()).toEqual([]);
});
