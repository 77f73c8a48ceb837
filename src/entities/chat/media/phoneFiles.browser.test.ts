import { afterAll, expect, test, vi } from "vitest";
import { ChatDatabase } from "#entities/chat/db/index";

/** The phone's cache. */
const files = vi.hoisted(() => new Map<string, string>());
vi.mock("#shared/native/platform", async (original) => ({ ...(await original<object>()), isNative: true }));
vi.mock("@capacitor/filesystem", () => ({
  Directory: { Cache: "CACHE" },
  Filesystem: {
    writeFile: async ({ path, data }: { path: string; data: string }) => void files.set(path, data),
    readdir: async ({ path }: { path: string }) => {
      const folder = path && `${path}/`;
      const inside = [...files.keys()].filter((name) => name.startsWith(folder));
      return { files: inside.map((name) => ({ name: name.slice(folder.length) })) };
    },
    readFile: async ({ path }: { path: string }) => ({ data: files.get(path) }),
    deleteFile: async ({ path }: { path: string }) => void files.delete(path),
    rmdir: async ({ path }: { path: string }) => {
      for (const name of files.keys()) if (name.startsWith(`${path}/`)) files.delete(name);
    },
  },
}));
const { openMediaCache, removeFiles } = await import("./index");
const { mediaCachePath } = await import("./mediaStore");

const databases = ["PAnna", "PBoris"].map((address) => new ChatDatabase(address));
afterAll(() => Promise.all(databases.map((db) => db.delete())));

test("deletes all files when an account is removed, except those of the current account", async () => {
  const meta = { roomId: "!r", category: "media", fileName: "" } as const;
  const [other, used] = databases.map((db) => openMediaCache({ db }));
  await other.put("mxc://s/a", new Blob(["a"]), meta);
  await used.put("mxc://s/b", new Blob(["b"]), meta);
  const more = ["share-1-plan.pdf", "media-cache-preview/plan.pdf", mediaCachePath("mxc://s/removed")];
  for (const name of more) files.set(name, "");
  await removeFiles();
  expect([...files.keys()]).toEqual([mediaCachePath("mxc://s/b")]);
  expect((await used.get("mxc://s/b"))?.size).toBe(1);
  expect([await other.get("mxc://s/a"), await other.getTotalSize()]).toEqual([null, 0]);
});
