import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { collectParameters, downloadFileByUrl, p_saveAs, p_saveAsOnPhone, saveBase64File } from "./files";

/** Called with the name and URL of each download, instead of the browser. */
const onDownload = vi.fn();
const interceptDownload = (event: Event) => {
  event.preventDefault();
  const { href, download } = event.target as HTMLAnchorElement;
  onDownload(download, href);
};
beforeEach(() => {
  onDownload.mockClear();
  document.addEventListener("click", interceptDownload);
});
afterEach(() => {
  document.removeEventListener("click", interceptDownload);
  for (const name of ["cordova", "device"]) Reflect.deleteProperty(globalThis, name);
});

test("downloaded texts are complete, encoded or not, and leave no link on the page", async () => {
  p_saveAs({ file: "a#1,b\r\nc,é%", format: "CSV", name: "report" });
  p_saveAs({ file: encodeURIComponent("a#1\nb"), format: "txt", download: "notes.txt" });
  const downloads = onDownload.mock.calls.map(async ([name, url]) => [name, await (await fetch(url)).text()]);
  expect(await Promise.all(downloads)).toEqual([
    ["report.csv", "a#1,b\r\nc,é%"],
    ["notes.txt", "a#1\nb"],
  ]);
  expect(document.querySelector("a")).toBeNull();
});

test("a downloaded picture gets the extension of its type", async () => {
  expect(await saveBase64File("photo", "data:image/png;base64,AAAA", "image/png")).toEqual({ name: "photo" });
  expect(onDownload).toHaveBeenLastCalledWith("photo.png", "data:image/png;base64,AAAA");
});

/** Fakes the phone's file plugin, which can't open the blocked folders. Returns the saved files by path. */
function fakePhone({ blocked = [] }: { blocked?: string[] } = {}) {
  const files = new Map<string, Blob>();
  const folder = (path: string): object => ({
    getDirectory: (name: string, _options: object, done: (found: object) => void) => done(folder(`${path}${name}/`)),
    getFile: (name: string, _options: object, done: (found: object) => void) =>
      done({
        name,
        toURL: () => path + name,
        createWriter: (ready: (writer: object) => void) => {
          const writer = { onwriteend() {}, truncate: () => write(), write: (content: Blob) => write(content) };
          function write(content?: Blob): void {
            const before = files.get(path + name);
            files.set(path + name, content && before ? new Blob([before, content]) : new Blob());
            writer.onwriteend();
          }
          ready(writer);
        },
      }),
  });
  const open = (path: string, done: (found: any) => void, fail: (error: Error) => void, found = folder(path)) =>
    blocked.includes(path) ? fail(new Error("refused")) : done(found);
  Object.assign(globalThis, {
    cordova: {},
    device: { platform: "Android" },
    LocalFileSystem: { PERSISTENT: 1 },
    requestFileSystem: (_type: number, _size: number, done: () => void, fail: () => void) =>
      open("root/", done, fail, { root: folder("root/") }),
    resolveLocalFileSystemURL: open,
  });
  return files;
}
const save = (name: string, text: string) =>
  new Promise<any[]>((done) => p_saveAsOnPhone(new Blob([text]), name, (...answer) => done(answer), true));

test("on phones, a file replaces an older one of the same name", async () => {
  const files = fakePhone();
  await save("a.txt", "a longer text");
  expect(await save("a.txt", "short")).toEqual([{ name: "a.txt", url: "root/Download/a.txt" }]);
  expect(await files.get("root/Download/a.txt")!.text()).toBe("short");
});

test("on phones, a file name can't lead out of the downloads folder", async () => {
  fakePhone();
  const [{ url }] = await save("../../../data/app/evil.apk", "code");
  expect(url).toMatch(/^root\/Download\/[^/]+$/);
  const picture = await saveBase64File("../photo", "data:image/png;base64,AAAA", "image/png");
  expect(picture.url).toBe("root/Download/photo.png");
});

test("on phones, another folder is used if the first one is blocked, and an error is reported if both are", async () => {
  fakePhone({ blocked: ["root/"] });
  expect(await save("a.txt", "text")).toEqual([{ name: "a.txt", url: "file:///storage/emulated/0/Download/a.txt" }]);
  fakePhone({ blocked: ["root/", "file:///storage/emulated/0/"] });
  expect(await save("a.txt", "text")).toEqual([null, new Error("refused")]);
});

test("a file is downloaded with its type, an error page isn't", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.stubGlobal("fetch", async () => new Response("Not found", { status: 404 }));
  await expect(downloadFileByUrl("https://a.example/gone")).rejects.toThrow(new TypeError("Request failed"));
  vi.stubGlobal("fetch", async () => new Response("text", { headers: { "content-type": "text/plain" } }));
  expect(await downloadFileByUrl("https://a.example/a")).toEqual({
    base64: `data:text/plain;base64,${btoa("text")}`,
    type: "text/plain",
  });
  vi.unstubAllGlobals();
});

test("a query has the parameters with a value, except the omitted ones", () => {
  expect(collectParameters({ a: 1, b: 0, c: "x" }, ["c"])).toBe("?a=1");
  expect(collectParameters({})).toBe("");
});
