import { vi } from "vitest";

/**
 * Newer versions of Node have some browser features, which are removed here. The tests simulate several pages in one process,
 * and would share their storage and locks. A test that needs such a feature creates its own.
 */
Reflect.deleteProperty(globalThis, "localStorage");
Reflect.deleteProperty(globalThis, "sessionStorage");
if (globalThis.navigator) Reflect.deleteProperty(Object.getPrototypeOf(navigator), "locks");

/** Node has no page to show dialogs and messages on. Tests that check them replace these functions again. */
vi.mock("../legacy/toolkit/index", async (original) => {
  const nothing = () => {};
  const shown = { menuDialog: nothing, sitemessage: nothing, successCheck: nothing, globalpreloader: nothing };
  return { ...(await original<object>()), ...shown, dialog: () => ({}) };
});
