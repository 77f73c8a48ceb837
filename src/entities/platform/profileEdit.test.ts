import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sendProfile } from "./profileEdit";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => vi.useRealTimers());

test.each([
  [
    "is saved while it is on its way, however long a server takes",
    () => new Promise(() => {}),
    true,
    { success: true },
  ],
  ["fails when the chain refuses it", () => Promise.reject(18), false, { success: false, reason: "rejected" }],
])("an edit %s", async (_what, sending, isOnItsWay, expected) => {
  const account = { actualBalance: () => ({ total: 1 }) };
  const actions = {
    addAccount: () => account,
    addAction: () => ({ isOnItsWay, save() {} }),
    addActionAndSendIfCan: sending,
  };
  const result = sendProfile(actions as never, "P", {} as never);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await result).toMatchObject(expected);
});

test.each([
  ["are busy", undefined, { success: false, reason: "network" }],
  ["list no coins", [], { success: false, error: "rejected: no coins" }],
])("an edit without known coins fails with the right reason when the nodes %s", async (_what, listed, expected) => {
  const account = { actualBalance: () => ({ total: 0 }), loadUnspents: async () => listed };
  expect(await sendProfile({ addAccount: () => account } as never, "P", {} as never)).toMatchObject(expected);
});
