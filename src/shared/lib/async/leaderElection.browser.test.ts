import { expect, it, vi } from "vitest";
import { replaceUnableLeader, runAsLeader } from "./leaderElection";

it("a tab waits until the leader closes, and then leads until all its jobs have ended", async () => {
  let closeOtherTab!: () => void;
  const otherTab = new Promise<void>((resolve) => (closeOtherTab = resolve));
  void navigator.locks.request("work", () => otherTab);
  const isLockFree = () => navigator.locks.request("work", { ifAvailable: true }, (lock) => lock !== null);

  const start = vi.fn();
  const lateStart = vi.fn();
  const end = runAsLeader("work", start);
  expect(await isLockFree()).toBe(false); // requested later, so the request before has been handled as well
  expect(start).not.toHaveBeenCalled();

  closeOtherTab();
  await expect.poll(() => start).toHaveBeenCalledOnce();
  const endLate = runAsLeader("work", lateStart);
  await expect.poll(() => lateStart).toHaveBeenCalledOnce();

  end();
  expect(await isLockFree()).toBe(false);
  endLate();
  await expect.poll(() => isLockFree()).toBe(true);
});

it("a leader that can't do the work is replaced, but not one that can", async () => {
  const name = "shared work";
  let isAble = true;
  const otherTab = new BroadcastChannel(`lead:${name}`);
  otherTab.onmessage = () => otherTab.postMessage(isAble);
  const stolenLock = navigator.locks.request(name, () => new Promise(() => {})).catch(String);

  const start = vi.fn();
  const end = runAsLeader(name, start);
  await replaceUnableLeader(name);
  isAble = false;
  expect(start).not.toHaveBeenCalled();
  await replaceUnableLeader(name);
  await expect.poll(() => start).toHaveBeenCalledOnce();
  expect(await stolenLock).toContain("AbortError");
  end();
  otherTab.close();
});
