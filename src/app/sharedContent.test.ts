import type { ShareReceivedEvent } from "@capgo/capacitor-share-target";
import { afterEach, expect, test, vi } from "vitest";
import { followShares } from "#app/sharedContent";

const plugins = vi.hoisted(() => ({
  share: (_event: ShareReceivedEvent) => {},
  files: ["share-1-sent.pdf", "share-2-waiting.pdf", "other"],
  writeFile: vi.fn(async ({ path }: { path: string }) => ({ uri: `cache/${path}` })),
}));
vi.mock("@capgo/capacitor-share-target", () => ({
  CapacitorShareTarget: {
    addListener: async (_name: string, listener: typeof plugins.share) => (plugins.share = listener),
  },
}));
vi.mock("@capacitor/filesystem", () => ({
  Directory: { Cache: "CACHE" },
  Filesystem: {
    readFile: async () => ({ data: "AA==" }),
    writeFile: plugins.writeFile,
    readdir: async () => ({ files: plugins.files.map((name) => ({ name })) }),
    deleteFile: async ({ path }: { path: string }) => plugins.files.splice(plugins.files.indexOf(path), 1),
  },
}));

afterEach(() => vi.unstubAllGlobals());

test("stores the shared texts and the first file, or the file's original address if it can't be copied", async () => {
  const setItem = vi.fn();
  const getItem = (key: string) => (key.endsWith("share-data") ? `{"fileUri":"cache/share-2-waiting.pdf"}` : null);
  vi.stubGlobal("localStorage", { setItem, getItem });
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(Date, "now").mockReturnValue(7);
  const share = async (event: Partial<ShareReceivedEvent>) => {
    plugins.share({ title: "", texts: [], files: [], ...event });
    await expect.poll(() => setItem).toHaveBeenCalled();
    return JSON.parse(setItem.mock.calls[0][1]);
  };
  await followShares();
  await expect.poll(() => plugins.files).toEqual(["share-2-waiting.pdf", "other"]);

  const [report, other] = ["..report.pdf", "b.txt"].map((name) => ({
    uri: `content://${name}`,
    name,
    mimeType: "a/b",
  }));
  const kept = { fileName: "..report.pdf", mimeType: "a/b" };
  expect(await share({ texts: ["a", "b"], files: [report, other] })).toEqual({
    ...kept,
    text: "a\nb",
    fileUri: "cache/share-7-_report.pdf",
  });
  setItem.mockClear();
  plugins.writeFile.mockRejectedValueOnce(new Error("full"));
  expect(await share({ files: [report] })).toEqual({ ...kept, fileUri: "content://..report.pdf" });
});
