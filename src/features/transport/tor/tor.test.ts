import "#shared/lib/loading/polyfills";
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TorMode } from "#shared/native/torChoice";

/** A fake of the Android shell's daemon. */
const daemon = vi.hoisted(() => ({
  addListener: vi.fn(),
  startDaemon: vi.fn(),
  configure: vi.fn(),
  getSettings: vi.fn(),
  getStatus: vi.fn(),
}));
vi.mock("@capacitor/core", async (original) => ({ ...(await original<object>()), registerPlugin: () => daemon }));
const network = vi.hoisted(() => ({ onNetworkChange: vi.fn(() => () => {}) }));
vi.mock("#shared/lib/page/connectivity", () => network);
vi.mock("#shared/native/platform", () => ({ isAndroid: true, isTorCapable: true }));

const stored = new Map<string, string>();
let emit: Record<string, (event: object) => void>;

beforeEach(() => {
  vi.resetModules();
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  vi.stubGlobal("document", Object.assign(new EventTarget(), { documentElement: { lang: "en" } }));
  vi.stubGlobal("navigator", { language: "en" });
  stored.clear();
  emit = {};
  daemon.addListener.mockImplementation(async (event: string, listener) => void (emit[event] = listener));
  daemon.startDaemon.mockReset().mockReturnValue(new Promise(() => {}));
  daemon.configure.mockReset();
  daemon.getStatus.mockResolvedValue({ state: "STOPPED", progress: 0 });
  daemon.getSettings.mockResolvedValue({ mode: "neveruse", bridgeType: "NONE", isReady: false });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ["NONE", 0, 120, "Tor init timed out after 120s (bootstrap at 0%)"],
  ["NONE", 10, 25, "Tor bootstrap stalled at 10% (no progress for 25s)"],
  ["SNOWFLAKE", 10, 60, "Tor bootstrap stalled at 10% (no progress for 60s)"],
  ["NONE", 100, 120, "Tor init timed out after 120s (bootstrap at 100%)"],
] as const)(
  "with the bridge %s, a start that stays at %i % fails after %i s",
  async (bridgeType, progress, s, text) => {
    const { torService } = await import("./torService");
    torService.initBackground({ mode: "always", bridgeType });
    await vi.advanceTimersByTimeAsync(0);
    emit.bootstrapProgress({ progress });
    await vi.advanceTimersByTimeAsync(s * 1000);
    expect(torService.initFailed.value).toBe(false);
    await vi.advanceTimersByTimeAsync(5000);
    expect(torService.initFailed.value).toBe(true);
    expect(console.warn).toHaveBeenCalledWith("[TOR] Background init failed:", text);
  },
);

test("enabling Tor later uses the daemon's port, and a daemon that is ready after disabling is ignored", async () => {
  const { torService } = await import("./torService");
  const started = Promise.withResolvers<{ proxyPort: number }>();
  daemon.startDaemon.mockResolvedValueOnce({ proxyPort: 4000 }).mockReturnValue(started.promise);
  await torService.reconfigure({ mode: "auto" });
  expect(torService.matrixBaseUrl).toBe("http://127.0.0.1:4000");
  await torService.reconfigure({ mode: "neveruse" });
  const starting = torService.reconfigure({ mode: "always" });
  await vi.advanceTimersByTimeAsync(0);
  await torService.reconfigure({ mode: "neveruse" });
  started.resolve({ proxyPort: 5000 });
  await starting;
  expect(torService.matrixBaseUrl).toBe("");
});

async function openStore(mode?: TorMode) {
  if (mode) stored.set("kavro-chat:tor_mode", JSON.stringify(mode));
  setActivePinia(createPinia());
  const { useTorStore } = await import("./torStore");
  const tor = useTorStore();
  await tor.init();
  return tor;
}

test.each([
  ["neveruse", "always", "always"],
  ["always", "never", "always"],
  ["auto", "never", "neveruse"],
] as const)("the user's mode %s and the shell's mode %s result in %s", async (here, shell, mode) => {
  daemon.getSettings.mockResolvedValue({ mode: shell, bridgeType: "SNOWFLAKE", isReady: false });
  const tor = await openStore(here);
  expect([tor.mode, tor.isSnowflakeEnabled]).toEqual([mode, true]);
  tor.stopTorMonitoring();
});

test("settings that the shell refuses are kept, reported, and applied again after a reconnection", async () => {
  await (await import("#shared/i18n/dictionaries")).loadTexts("en");
  const tor = await openStore();
  daemon.configure.mockRejectedValue(new Error("refused"));
  await tor.setMode("always");
  expect([tor.mode, tor.status, tor.hintState, tor.isReady]).toEqual(["always", "failed", "failed", false]);
  expect(stored.get("kavro-chat:tor_mode")).toBe('"always"');
  const { useToast } = await import("#shared/lib/page/toast");
  expect(useToast().message.value).toMatch("Nothing is sent");

  daemon.configure.mockResolvedValue(undefined);
  daemon.startDaemon.mockResolvedValue({ proxyPort: 4000 });
  const [onChange] = network.onNetworkChange.mock.lastCall as unknown as [(change: object) => void];
  onChange({ connected: true });
  await vi.advanceTimersByTimeAsync(0);
  expect(tor.isReady).toBe(true);
  tor.stopTorMonitoring();
});
