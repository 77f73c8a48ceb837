import { expect, it, vi } from "vitest";

it("AbortSignal.any is added to browsers without it, and aborts with the first of the signals", async () => {
  delete (AbortSignal as Partial<typeof AbortSignal>).any;
  vi.resetModules();
  await vi.importActual("./polyfills");
  const [first, second] = [new AbortController(), new AbortController()];
  const signal = AbortSignal.any([first.signal, second.signal]);
  expect(signal.aborted).toBe(false);
  second.abort("left");
  first.abort("too late");
  expect(signal.reason).toBe("left");
  expect(AbortSignal.any([new AbortController().signal, second.signal]).reason).toBe("left");
});
