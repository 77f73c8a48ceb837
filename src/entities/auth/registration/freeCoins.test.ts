import { beforeEach, expect, it, vi } from "vitest";
import type { AuthState } from "../state";
import { fetchCaptcha, isCaptchaSolved, requestFreeCoins, submitCaptcha } from "./freeCoins";
import type { RegistrationPoll } from "./poll";
import { askAgainForCoins } from "./register";

const stored = new Map<string, string>();
vi.mock("#shared/lib/storage/vault", () => ({
  sessionVault: {
    get: (name: string) => stored.get(name),
    set: async (name: string, text: string) => void stored.set(name, text),
    names: () => [...stored.keys()],
    remove: async (name: string) => void stored.delete(name),
  },
}));
const requestFreeRegistration = vi.fn();
const platform = {
  requestFreeRegistration,
  getRegistrationProxy: async (others: string[] = []) =>
    ["first", "second", "third"].filter((id) => !others.includes(id)).map((id) => ({ id }))[0],
  getCaptcha: async (id: string) => ({ id: `captcha of ${id}`, img: "" }),
  solveCaptcha: async () => ({ done: true }),
  checkUnspents: async () => false,
};
vi.mock("#entities/platform/appInitializer", () => ({ loadPlatform: async () => platform }));

async function askWithNewCaptcha() {
  await fetchCaptcha();
  await submitCaptcha("right");
  return requestFreeCoins("address");
}

beforeEach(() => stored.clear());

it("asks a third proxy when the second one refuses overdue coins", async () => {
  requestFreeRegistration.mockRejectedValueOnce("iplimit");
  await fetchCaptcha(["first"]);
  await submitCaptcha("right");
  const auth = { address: { value: "address" } } as AuthState;
  await expect(askAgainForCoins(auth, {} as RegistrationPoll)).rejects.toBe("iplimit");
  expect((await fetchCaptcha(["first"])).id).toBe("captcha of third");
});

it("requests coins from another proxy after a refusal", async () => {
  requestFreeRegistration.mockRejectedValueOnce("iplimit");
  await expect(askWithNewCaptcha()).rejects.toBe("iplimit");
  expect(isCaptchaSolved()).toBe(false);
  expect(await askWithNewCaptcha()).toBe("second");
});

it.each([
  ["looks again for another proxy after a refusal", 0, "second"],
  ["doesn't look again if that takes long", 15_000, "first"],
])("%s", async (_what, ms, expected) => {
  requestFreeRegistration.mockRejectedValueOnce("iplimit");
  await expect(askWithNewCaptcha()).rejects.toBe("iplimit");
  vi.spyOn(platform, "getRegistrationProxy").mockImplementationOnce(async () => {
    vi.setSystemTime(Date.now() + ms);
    return undefined!;
  });
  expect((await fetchCaptcha()).id).toBe(`captcha of ${expected}`);
  vi.useRealTimers();
});

it("retries the same proxy once when its response was lost, then another one", async () => {
  requestFreeRegistration.mockRejectedValueOnce(new TypeError()).mockRejectedValueOnce(new TypeError());
  await expect(askWithNewCaptcha()).rejects.toThrow();
  expect(isCaptchaSolved()).toBe(true);
  await expect(requestFreeCoins("address")).rejects.toThrow();
  expect(isCaptchaSolved()).toBe(false);
  expect(await askWithNewCaptcha()).toBe("second");
});
