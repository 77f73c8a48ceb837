import { beforeEach, expect, onTestFinished, test, vi } from "vitest";

type Listener = (event: { id: string; percent: number }) => void;

const { files, listeners, TorFile } = vi.hoisted(() => ({
  /** The phone's cache with the Base64 pieces of each file. */
  files: new Map<string, string[]>(),
  listeners: new Set<Listener>(),
  TorFile: { upload: vi.fn(), download: vi.fn(), addListener: vi.fn() },
}));
vi.mock("#shared/native/torPlugins", async (original) => ({ ...(await original<object>()), TorFile }));
vi.mock("@capacitor/filesystem", () => ({
  Directory: { Cache: "CACHE" },
  Filesystem: {
    writeFile: async ({ path }: { path: string }) => void files.set(path, []),
    appendFile: async ({ path, data }: { path: string; data: string }) => void files.get(path)!.push(data),
    getUri: async ({ path }: { path: string }) => ({ uri: path }),
    deleteFile: async ({ path }: { path: string }) => void files.delete(path),
  },
}));
const { desktopUpload } = await import("./desktopUpload");
const { downloadMediaViaTorFile, parseMatrixUploadResponse, uploadMediaViaTorFile } = await import("./fileTransfer");

beforeEach(() => {
  files.clear();
  TorFile.addListener.mockImplementation(async (_event: string, listener: Listener) => {
    listeners.add(listener);
    return { remove: async () => void listeners.delete(listener) };
  });
});

const getUploadEndpoint = async () => ({ url: "https://matrix.example/upload", authorization: "Bearer token" });

test("parallel uploads keep their data and progress separate, and leave no files", async () => {
  const sent = new Map<string, { size: number; longest: number }>();
  const bothUploading = Promise.withResolvers<void>();
  TorFile.upload.mockImplementation(async ({ filePath, mimeType, id }) => {
    const pieces = files.get(filePath)!;
    const size = pieces.reduce((sum, piece) => sum + atob(piece).length, 0);
    sent.set(mimeType, { size, longest: Math.max(...pieces.map((piece) => piece.length)) });
    if (sent.size === 2) bothUploading.resolve();
    await bothUploading.promise;
    for (const listener of listeners) listener({ id, percent: 50 });
    return { contentUri: ` {"content_uri":"mxc://a/${mimeType}"} ` };
  });
  const upload = async (size: number, mimeType: string) => {
    const onProgress = vi.fn();
    const blob = new Blob([new Uint8Array(size)]);
    const address = await uploadMediaViaTorFile({ blob, mimeType, getUploadEndpoint, onProgress });
    expect(onProgress.mock.calls).toEqual([[{ loaded: size / 2, total: size }]]);
    return address;
  };
  expect(await Promise.all([upload(8_000_000, "video/mp4"), upload(6_000_000, "image/png")])).toEqual([
    "mxc://a/video/mp4",
    "mxc://a/image/png",
  ]);
  expect([sent.get("video/mp4")!.size, sent.get("image/png")!.size]).toEqual([8_000_000, 6_000_000]);
  expect(sent.get("video/mp4")!.longest).toBeLessThanOrEqual(4 * 2 ** 20);
  expect([files.size, listeners.size]).toEqual([0, 0]);
});

test("a cancelled or failed upload leaves no file", async () => {
  const stop = new AbortController();
  const options = { blob: new Blob(["a"]), mimeType: "", getUploadEndpoint, signal: stop.signal };
  TorFile.upload.mockRejectedValueOnce(new Error("refused"));
  await expect(uploadMediaViaTorFile(options)).rejects.toThrow("refused");
  TorFile.upload.mockImplementation(async () => {
    stop.abort();
    return { contentUri: "mxc://a/b" };
  });
  await expect(uploadMediaViaTorFile(options)).rejects.toThrow("Upload cancelled");
  expect([files.size, listeners.size]).toEqual([0, 0]);
  expect(() => parseMatrixUploadResponse("{}")).toThrow("Matrix upload response missing content_uri");
});

test("a downloaded file is read from the phone's storage and then deleted", async () => {
  const filePath = URL.createObjectURL(new Blob(["picture"]));
  files.set(filePath, []);
  TorFile.download.mockResolvedValue({ filePath, mimeType: "image/png" });
  const request = { url: "https://matrix.example/a", authorization: "Bearer token" };
  const blob = await downloadMediaViaTorFile(request);
  expect([blob.type, await blob.text(), files.size, listeners.size]).toEqual(["image/png", "picture", 0, 0]);
  expect(TorFile.download).toHaveBeenCalledWith(expect.objectContaining(request));
  TorFile.download.mockResolvedValue({ filePath: "/nowhere/at/all" });
  await expect(downloadMediaViaTorFile(request)).rejects.toThrow("Failed to read Tor download: 404");
});

test("on the desktop, the page passes large files to the shell directly", async () => {
  const shell = new BroadcastChannel("ExtendedFetch");
  onTestFinished(() => shell.close());
  shell.onmessage = ({ data: { id, data } }) => {
    const text = `{"content_uri":"mxc://a/${data.method}-${data.headers.authorization}-${data.body.byteLength}"}`;
    shell.postMessage({ name: "InitialData", id, data: { status: 200 } });
    shell.postMessage({ name: "Data", id, data: new TextEncoder().encode(text) });
    shell.postMessage({ name: "End", id });
  };
  const blob = new Blob([new Uint8Array(6_000_000)]);
  const address = await desktopUpload.upload({ blob, mimeType: "video/mp4", getUploadEndpoint });
  expect(address).toBe("mxc://a/POST-Bearer token-6000000");
});
