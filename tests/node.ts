import { vi } from "vitest";

/**
 * Newer versions of Node bring parts of a browser. The tests stand for many pages in one process, and a page that they close
 * would keep its locks there: so these are gone, and a test that needs one makes its own.
 */
Reflect.deleteProperty(globalThis, "localStorage");
Reflect.deleteProperty(globalThis, "sessionStorage");
if (globalThis.navigator) Reflect.deleteProperty(Object.getPrototypeOf(navigator), "locks");

/** There is no page to show anything on. Tests that look for it put functions of their own in these places. */
vi.mock("../legacy/toolkit/index", async (original) => {
  const nothing = () => {};
  const shown = { menuDialog: nothing, sitemessage: nothing, successCheck: nothing, globalpreloader: nothing };
  return { ...(await original<object>()), ...shown, dialog: () => ({}) };
});
