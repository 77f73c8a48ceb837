import { afterEach, expect, test, vi } from "vitest";
import { Shell } from "../../../desktop/testShell";
import type { Platform } from "../../platform";

afterEach(() => vi.unstubAllGlobals());

test("the shell's proxy is asked by id and tells of changes once; its form shows also what is off", async () => {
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

  const told = vi.fn();
  module.clbks.tick.view = told;
  for (const data of [{ a: 1 }, { a: 1 }, undefined]) shell.emit("proxy-message-tick", {}, { data });
  expect(told.mock.calls).toEqual([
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
