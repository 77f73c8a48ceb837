import { expect, it, vi } from "vitest";
import { leadIfOthersCannot, whenTabLeads } from "./tabLead";

it("waits for the tab that leads, then leads until all have stepped back", async () => {
  let closeOtherTab!: () => void;
  const otherTab = new Promise<void>((resolve) => (closeOtherTab = resolve));
  void navigator.locks.request("work", () => otherTab);
  const isFree = () => navigator.locks.request("work", { ifAvailable: true }, (lock) => lock !== null);

  const start = vi.fn();
  const lateStart = vi.fn();
  const stepBack = whenTabLeads("work", start);
  expect(await isFree()).toBe(false); // asked later, so the answer to the request before is known as well
  expect(start).not.toHaveBeenCalled();

  closeOtherTab();
  await expect.poll(() => start).toHaveBeenCalledOnce();
  const stepBackLate = whenTabLeads("work", lateStart);
  await expect.poll(() => lateStart).toHaveBeenCalledOnce();

  stepBack();
  expect(await isFree()).toBe(false);
  stepBackLate();
  await expect.poll(() => isFree()).toBe(true);
});

it("takes over from a tab that can't do the work, but not from one that can", async () => {
  const name = "shared work";
  let isAble = true;
  const otherTab = new BroadcastChannel(`lead:${name}`);
  otherTab.onmessage = () => otherTab.postMessage(isAble);
  const ousted = navigator.locks.request(name, () => new Promise(() => {})).catch(String);

  const start = vi.fn();
  const stepBack = whenTabLeads(name, start);
  await leadIfOthersCannot(name);
  isAble = false;
  expect(start).not.toHaveBeenCalled();
  await leadIfOthersCannot(name);
  await expect.poll(() => start).toHaveBeenCalledOnce();
  expect(await ousted).toContain("AbortError");
  stepBack();
  otherTab.close();
});
