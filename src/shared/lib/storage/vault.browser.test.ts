import { createStore, entries, get } from "idb-keyval";
import { beforeEach, expect, test, vi } from "vitest";

type Vault = typeof import("./vault");

let tabs = 0;

/** A fresh instance of the module, as another tab or the same one after a reload has it. */
async function tab(): Promise<Vault> {
  const module: Vault = await import(
    /* @vite-ignore */ `${new URL("./vault.ts", import.meta.url).pathname}?tab=${++tabs}`
  );
  await module.openVault();
  return module;
}

const phrase = "twelve words that nobody else may read";
let first: Vault;

beforeEach(async () => (first = await tab()));

test("records survive a reload, and are stored only encrypted", async () => {
  await first.vault.set("account:P1", phrase);
  await first.sessionVault.set("phrase", phrase);
  const second = await tab();
  expect(second.vaultIsPersistent.value).toBe(true);
  expect(second.vault.names("account:")).toEqual(["account:P1"]);
  expect([second.vault.get("account:P1"), second.sessionVault.get("phrase")]).toEqual([phrase, phrase]);

  const database = createStore(first.VAULT_DATABASE, "vault");
  const stored = JSON.stringify([await entries(database), { ...localStorage }, { ...sessionStorage }]);
  expect(stored).toContain("account:P1");
  expect(stored).not.toContain(phrase);
  expect(stored).not.toContain(btoa(phrase));
  await expect(crypto.subtle.exportKey("raw", (await get<CryptoKey>("key", database))!)).rejects.toThrow();

  await second.sessionVault.remove("phrase");
  expect((await tab()).sessionVault.get("phrase")).toBeNull();
});

test("changes and removals are reported to other tabs", async () => {
  const second = await tab();
  const changed = vi.fn<(name: string) => void>();
  second.onVaultChange(changed);
  await first.vault.set("tokens:P1", "new");
  await expect.poll(() => changed).toHaveBeenCalledWith("tokens:P1");
  expect(second.vault.get("tokens:P1")).toBe("new");
  await first.vault.remove("tokens:P1");
  await expect.poll(() => second.vault.get("tokens:P1")).toBeNull();
});

test("a record that is removed right after another tab has changed it stays removed", async () => {
  const second = await tab();
  const hasNotified = new Promise((resolve) => (new BroadcastChannel(first.VAULT_DATABASE).onmessage = resolve));
  await first.vault.set("account:P3", phrase);
  await hasNotified;
  await second.vault.remove("account:P3");
  expect(second.vault.get("account:P3")).toBeNull();
});

test("secrets are kept only in memory if the browser has no protected storage, and the vault reports that", async () => {
  const open = vi.spyOn(indexedDB, "open").mockImplementation(() => {
    throw new DOMException("denied", "SecurityError");
  });
  const blocked = await tab();
  open.mockRestore();
  await blocked.vault.set("account:P2", phrase);
  expect(blocked.vault.get("account:P2")).toBe(phrase);
  expect(blocked.vaultIsPersistent.value).toBe(false);
  expect(JSON.stringify([{ ...localStorage }, { ...sessionStorage }])).not.toContain(phrase);
  expect((await tab()).vault.get("account:P2")).toBeNull();
});
