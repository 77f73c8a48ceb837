import { expect, test, vi } from "vitest";
import { abortDatabaseWorkOnPageHide } from "./backForwardCache";

const opened = () =>
  new Promise<IDBDatabase>((resolve) => {
    const request = indexedDB.open("left");
    request.onupgradeneeded = () => request.result.createObjectStore("items");
    request.onsuccess = () => resolve(request.result);
  });

test("in Safari, a page that is kept when it is left keeps no other one from a database", async () => {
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
