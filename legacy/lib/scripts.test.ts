import { expect, test, vi } from "vitest";
import { importScripts } from "./scripts";

test("scripts are loaded one after the other, and only once", async () => {
  const loaded: string[] = [];
  let running = 0;
  const append = (script: HTMLScriptElement) => {
    expect(++running).toBe(1);
    setTimeout(() => {
      running--;
      loaded.push(script.src);
      script.onload!(new Event("load"));
    });
  };
  vi.stubGlobal("document", { createElement: () => ({}), head: { append } });
  const items = ["a.js", "b.js", "c.js?v=1", "a.js"].map((src) => ({ src }));
  await new Promise<void>((done) => importScripts(items, { "b.js": true }, done, null));
  expect(loaded).toEqual(["a.js?v=120", "c.js?v=1"]);
});
