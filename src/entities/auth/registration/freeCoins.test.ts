import { beforeEach, expect, it, vi } from "vitest";
import { fetchCaptcha, isCaptchaSolved, requestFreeCoins, submitCaptcha } from "./freeCoins";

const stored = new Map<string, string>();
vi.mock("#shared/lib/storage/vault", () => ({
  sessionVault: {
    get: (name: string) => stored.get(name),
    set: async (name: string, text: string) => void stored.set(name, text),
  },
}));
const requestFreeRegistration = vi.fn();
const platform = {
  requestFreeRegistration,
  getRegistrationProxy: async (others: string[] = []) =>
    ["first", "second"].filter((id) => !others.includes(id)).map((id) => ({ id }))[0],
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

it("requests coins from another proxy after a refusal", async () => {
  requestFreeRegistration.mockRejectedValueOnce("iplimit");
  await expect(askWithNewCaptcha()).rejects.toBe("iplimit");
  expect(isCaptchaSolved()).toBe(false);
  expect(await askWithNewCaptcha()).toBe("second");
});

it("retries the same proxy once when its response was lost, then another one", async () => {
  requestFreeRegistration.mockRejectedValueOnce(new TypeError()).mockRejectedValueOnce(new TypeError());
  await expect(askWithNewCaptcha()).rejects.toThrow();
  expect(isCaptchaSolved()).toBe(true);
  await expect(requestFreeCoins("address")).rejects.toThrow();
  expect(isCaptchaSolved()).toBe(false);
  expect(await askWithNewCaptcha()).toBe("second");
});
