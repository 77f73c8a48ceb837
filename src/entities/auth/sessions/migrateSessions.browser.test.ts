import { openVault } from "#shared/lib/storage/vault";
import { expect, test, vi } from "vitest";
import { migrateSessions, SessionManager } from "./index";

test("keeps the keys of an earlier version after an interrupted migration, and with full storage", async () => {
  await openVault();
  const manager = new SessionManager();
  const storeUnencrypted = (...addresses: string[]) => {
    const accounts = JSON.stringify(addresses.map((address) => ({ address, privateKey: `key of ${address}` })));
    localStorage.setItem("kavro-chat:sessions", accounts);
    return accounts;
  };

  storeUnencrypted("P1", "P2");
  await manager.addSession("P1", "key of P1"); // as far as the last start got
  await migrateSessions(manager);
  expect(manager.getSessions().map(({ privateKey }) => privateKey)).toEqual(["key of P1", "key of P2"]);
  expect(localStorage.getItem("kavro-chat:sessions")).toBeNull();

  const accounts = storeUnencrypted("P3");
  const put = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  await migrateSessions(manager);
  put.mockRestore();
  expect(manager.getSession("P3")).toBeTruthy();
  expect(localStorage.getItem("kavro-chat:sessions")).toBe(accounts);
});
