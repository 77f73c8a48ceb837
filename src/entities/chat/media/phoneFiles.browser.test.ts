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
    deleteFile: async ({ path }: { path: string }) => void files.delete(path),
    rmdir: async ({ path }: { path: string }) => {
      for (const name of files.keys()) if (name.startsWith(`${path}/`)) files.delete(name);
    },
  },
}));
const { openMediaCache, removeFilesOf } = await import("./index");

const databases = ["PAnna", "PBoris"].map((address) => new ChatDatabase(address));
afterAll(() => Promise.all(databases.map((db) => db.delete())));

test("an account that is removed leaves none of its files on the phone, also when another one is in use", async () => {
  for (const db of databases)
    await openMediaCache({ db }).put("mxc://s/a", new Blob(["a"]), { roomId: "!r", category: "media", fileName: "" });
  for (const name of ["share-1-plan.pdf", "media-cache-preview/plan.pdf"]) files.set(name, "");
  expect(files.size).toBe(4);
  await removeFilesOf("PAnna");
  expect([...files.keys()]).toEqual([expect.stringMatching("^media-cache/merelin-chat-PBoris/")]);
});
