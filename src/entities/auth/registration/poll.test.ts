import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { effectScope, ref } from "vue";
import type { AuthState } from "../state";
import { RegistrationPoll } from "./poll";
import { createRegistrationState } from "./state";

let status: string;
const platform = {
  loadUsersInfoRaw: vi.fn<() => Promise<object[]>>(),
  checkUnspents: vi.fn<() => Promise<boolean>>(),
  syncNodeTime: async () => {},
  getAccountRegistrationStatus: () => status,
  checkUserRegistered: async () => false,
  registerUserProfile: vi.fn<(address: string, profile: object, keys: string[]) => Promise<string>>(),
};
vi.mock("#entities/platform/appInitializer", () => ({ loadPlatform: async () => platform }));
vi.mock("../keys", () => ({ ownPublicKeys: () => ["key"] }));
vi.mock("#shared/lib/page/connectivity", () => ({ onNetworkChange: () => () => {} }));
let notifyOfBlock = () => {};
vi.mock("../chatStart/chainEvents", () => ({
  getLastTransactionNode: () => undefined,
  onChainActivity(listener: () => void) {
    notifyOfBlock = listener;
    return () => {};
  },
}));

const page = Object.assign(new EventTarget(), { hidden: false });
vi.stubGlobal("document", page);
function setVisible(isVisible: boolean): void {
  page.hidden = !isVisible;
  page.dispatchEvent(new Event("visibilitychange"));
}

const MINUTE = 60_000;
const profile = { name: "Anna", language: "en", about: "" };
const onConfirmed = vi.fn<() => void>();
let auth: AuthState;
let poll: RegistrationPoll;

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  platform.loadUsersInfoRaw.mockResolvedValue([]);
  platform.checkUnspents.mockResolvedValue(false);
  platform.registerUserProfile.mockResolvedValue("node");
  status = "in_progress_transaction";
  const state = effectScope().run(createRegistrationState)!;
  auth = { ...state, address: ref("PAnna"), privateKey: ref("secret") } as unknown as AuthState;
  auth.registrationPending.value = true;
  auth.registrationAddress.value = "PAnna";
  auth.registrationProfile.value = profile;
  poll = new RegistrationPoll(auth, onConfirmed);
});
afterEach(() => {
  poll.stop();
  vi.useRealTimers();
});

it("publishes the profile once the coins have arrived, checking with a growing delay and after every block", async () => {
  poll.start();
  await vi.advanceTimersByTimeAsync(8000);
  expect(platform.checkUnspents).toHaveBeenCalledTimes(2); // at 0 and 3 s
  platform.checkUnspents.mockResolvedValue(true);
  platform.loadUsersInfoRaw.mockResolvedValue([{ n: "Made up", k: "another's" }]);
  notifyOfBlock();
  await vi.advanceTimersByTimeAsync(0);
  expect(platform.registerUserProfile).toHaveBeenCalledExactlyOnceWith("PAnna", profile, ["key"]);
  expect(auth.registrationPhase.value).toBe("confirming");
  platform.loadUsersInfoRaw.mockResolvedValue([{ k: "key" }]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(onConfirmed).toHaveBeenCalledOnce();
});

it("continues while no server responds, and gives up after 30 minutes in which the page was visible", async () => {
  platform.loadUsersInfoRaw.mockRejectedValue(new TypeError("Failed to fetch"));
  poll.start();
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  expect([auth.registrationErrorMessage.value, auth.registrationPhase.value]).toEqual(["network", "init"]);
  platform.loadUsersInfoRaw.mockResolvedValue([]);
  await vi.advanceTimersByTimeAsync(4 * MINUTE);
  expect(auth.registrationErrorMessage.value).toBeNull();
  expect(auth.canCancelRegistration.value).toBe(false);
  setVisible(false);
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  setVisible(true);
  expect(auth.canCancelRegistration.value).toBe(false);
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect(auth.canCancelRegistration.value).toBe(true);
  expect(auth.registrationPhase.value).toBe("init");
  await vi.advanceTimersByTimeAsync(20 * MINUTE);
  expect(auth.registrationErrorMessage.value).toBe("timeout");
  expect(auth.canCancelRegistration.value).toBe(true);
});

it.each([18, "18", { code: 18 }, { error: { code: "18" } }])(
  "keeps the profile when %j refuses its name",
  async (refusal) => {
    platform.checkUnspents.mockResolvedValue(true);
    platform.registerUserProfile.mockRejectedValue(refusal);
    poll.start();
    await vi.advanceTimersByTimeAsync(5 * MINUTE);
    expect(platform.registerUserProfile).toHaveBeenCalledOnce();
    expect(auth.registrationUsernameError.value).toBe(true);
    expect(auth.registrationProfile.value).toEqual(profile);
  },
);

it("waits for a profile that was sent before a reload", async () => {
  platform.checkUnspents.mockResolvedValue(true);
  platform.registerUserProfile.mockRejectedValue("actions_alreadyCheckConfirmation");
  poll.start();
  await vi.advanceTimersByTimeAsync(4 * MINUTE);
  expect(auth.registrationErrorMessage.value).toBeNull();
  platform.loadUsersInfoRaw.mockResolvedValue([{ k: "key" }]);
  notifyOfBlock();
  await vi.advanceTimersByTimeAsync(0);
  expect(onConfirmed).toHaveBeenCalledOnce();
});

it("pauses while another account is active, and ignores that account's registration status", async () => {
  platform.checkUnspents.mockResolvedValue(true);
  auth.address = ref("PBoris") as AuthState["address"];
  poll.start();
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  expect(platform.registerUserProfile).not.toHaveBeenCalled();
  expect(auth.registrationProfile.value).toEqual(profile);
  auth.registrationProfile.value = null;
  status = "registered";
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  expect(onConfirmed).not.toHaveBeenCalled();
});

it("doesn't count the time in which the device slept", async () => {
  poll.start();
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  vi.setSystemTime(Date.now() + 600 * MINUTE);
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  expect(auth.registrationPhase.value).toBe("init");
  await vi.advanceTimersByTimeAsync(12 * MINUTE);
  expect(auth.registrationErrorMessage.value).toBe("timeout");
});
