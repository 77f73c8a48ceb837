import { afterAll, expect, test, vi } from "vitest";
import { ChatDatabase } from "#entities/chat/db/index";

/** The phone's cache. */
const files = vi.hoisted(() => new Map<string, string>());
vi.mock("#shared/native/platform", async (original) => ({ ...(await original<object>()), isNative: true }));
vi.mock("@capacitor/filesystem", () => ({
  Directory: { Cache: "CACHE" },
  Filesystem: {
    writeFile: async ({ path, data }: { path: string; data: string }) => void files.set(path, data),
    readdir: async () => ({ files: [...files.keys()].map((name) => ({ name })) }),
    readFile: async ({ path }: { path: string }) => ({ data: files.get(path) }),
    deleteFile: async ({ path }: { path: string }) => void files.delete(path),
    rmdir: async ({ path }: { path: string }) => {
      for (const name of files.keys()) if (name.startsWith(`${path}/`)) files.delete(name);
    },
  },
}));
const { openMediaCache, removeFiles } = await import("./index");

const databases = ["PAnna", "PBoris"].map((address) => new ChatDatabase(address));
afterAll(() => Promise.all(databases.map((db) => db.delete())));

test("an account that is removed leaves nothing on the phone; another one loads its files again", async () => {
  const meta = { roomId: "!r", category: "media", fileName: "" } as const;
  const caches = databases.map((db) => openMediaCache({ db }));
  for (const cache of caches) await cache.put("mxc://s/a", new Blob(["a"]), meta);
  for (const name of ["share-1-plan.pdf", "media-cache-preview/plan.pdf"]) files.set(name, "");
  expect((await caches[1].get("mxc://s/a"))?.size).toBe(1);
  await removeFiles();
  expect([...files.keys()]).toEqual([]);
  expect([await caches[1].get("mxc://s/a"), await caches[1].getTotalSize()]).toEqual([null, 0]);
});
