import { expect, it, vi } from "vitest";

it("gives browsers without it a signal that follows several, and has aborted if one of them has", async () => {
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
