import { expect, test, vi } from "vitest";
import { loadScript } from "./loadScript";

const source = (code: string) => URL.createObjectURL(new Blob([code], { type: "text/javascript" }));

test("a script counts as loaded after it has run, and the error for a missing or late script contains its path", async () => {
  const good = await loadScript(source("globalThis.hasRun = true"));
  expect([good.isConnected, (globalThis as { hasRun?: boolean }).hasRun]).toEqual([true, true]);

  await expect(loadScript("./legacy/nothing.js")).rejects.toThrow("Failed to load script ./legacy/nothing.js");

  const late = source("void 0");
  vi.useFakeTimers();
  const loading = loadScript(late, 5000);
  vi.advanceTimersByTime(5000); // before the script can arrive
  vi.useRealTimers();
  await expect(loading).rejects.toThrow(`Script load timeout (5000ms): ${late}`);
  expect(document.querySelector(`script[src="${late}"]`)).toBeNull();
});
