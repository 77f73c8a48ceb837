import { createPinia, setActivePinia } from "pinia";
import { afterEach, expect, test, vi } from "vitest";
import { legacyAppConfig } from "#entities/platform/legacyApp";
import { useWalletStore } from "./index";

const loadUnspents = vi.hoisted(() => vi.fn(async () => []));
vi.mock("#entities/platform/appInitializer", () => {
  const actions = { on() {}, getAccounts: () => ({}), addAccount: () => ({ loadUnspents }) };
  return { loadPlatform: async () => ({ actions, readyApi: async () => {} }) };
});
afterEach(() => void vi.useRealTimers());

test("a hidden page does not reload the balance with each block, but does when it is shown again", async () => {
  vi.useFakeTimers();
  const seen = vi.spyOn(document, "visibilityState", "get");
  const show = (state: "hidden" | "visible") => {
    seen.mockReturnValue(state);
    document.dispatchEvent(new Event("visibilitychange"));
  };
  legacyAppConfig.user.address.value = "PMe";
  setActivePinia(createPinia());
  const wallet = useWalletStore();
  const asked = async () => {
    wallet.refreshSoon();
    await vi.advanceTimersByTimeAsync(10_000);
    return loadUnspents.mock.calls.length;
  };
  expect(await asked()).toBe(2); // at the start, too
  show("hidden");
  expect(await asked()).toBe(2);
  show("visible");
  await vi.advanceTimersByTimeAsync(0);
  expect(loadUnspents).toHaveBeenCalledTimes(3);
});
