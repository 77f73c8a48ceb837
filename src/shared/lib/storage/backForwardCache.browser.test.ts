import { expect, test, vi } from "vitest";
import { abortDatabaseWorkOnPageHide } from "./backForwardCache";

const opened = () =>
  new Promise<IDBDatabase>((resolve) => {
    const request = indexedDB.open("left");
    request.onupgradeneeded = () => request.result.createObjectStore("items");
    request.onsuccess = () => resolve(request.result);
  });

test("in Safari, a page in the back/forward cache doesn't block the database for other pages", async () => {
  vi.spyOn(navigator, "vendor", "get").mockReturnValue("Apple Computer, Inc.");
  abortDatabaseWorkOnPageHide();
  const [left, other] = [await opened(), await opened()];
  const items = left.transaction("items", "readwrite").objectStore("items");
  const fail = vi.fn();
  const goOn = () => Object.assign(items.get(1), { onsuccess: goOn, onerror: fail });
  goOn();
  items.transaction.onabort = fail;

  dispatchEvent(new PageTransitionEvent("pagehide", { persisted: true }));
  const writing = other.transaction("items", "readwrite");
  writing.objectStore("items").put("new", 1);
  await new Promise((resolve) => (writing.oncomplete = resolve));
  expect(fail).not.toHaveBeenCalled();
});
