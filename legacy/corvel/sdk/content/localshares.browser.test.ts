import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hShare } from "../../../display/index";
import { hSDK } from "../../../sdk/index";
import type { Host } from "../../host";
import type { Platform } from "../../platform";
import { LocalShares } from "./localshares";
import type { SaveOptions } from "./localshares/types";

const page = window as any;
/** The root folder of the browser's file system, which replaces the phone's. */
const openRootFolder = () =>
  new Promise<DirectoryEntry>((done, fail) => page.webkitRequestFileSystem(0, 1e8, (fs: any) => done(fs.root), fail));

/** With "lost" and "silent", the download of a video stops before its end: with an error, or without any event. */
let downloadEnd: "complete" | "lost" | "silent";

/** A fake of the phone's download plugin. */
class FileTransfer {
  onprogress?: (event: object) => void;
  download(source: string, target: string, done: (file: object) => void, fail: (error: unknown) => void): void {
    if (source.includes("/no-picture")) return fail({ code: 1 });
    const isVideo = source.includes(".mp4");
    const content = isVideo && downloadEnd !== "complete" ? "vid" : `video of ${source.split("/").pop()}`;
    page.webkitResolveLocalFileSystemURL(target, (file: any) =>
      file.createWriter((writer: any) => {
        writer.onwriteend = () => {
          this.onprogress?.({ loaded: content.length, total: 16 });
          if (!isVideo || downloadEnd === "complete") done(file);
          else if (downloadEnd === "lost") fail({ code: 3 });
        };
        writer.write(new Blob([content]));
      }),
    );
  }
}

const LINK = "peertube://videos.example/v1";
const server = {
  uuid: "v1",
  from: "videos.example",
  thumbnailPath: "/a/share.json",
  streamingPlaylists: [
    {
      files: [360, 720].map((id) => ({
        resolution: { id },
        fileDownloadUrl: `https://videos.example/${id}.mp4`,
      })),
    },
  ],
};
const address = "PAuthor";

let hsdk: hSDK;
let videos: Record<string, object>;

/** Simulates a restart of the application. */
async function restart(): Promise<LocalShares> {
  const shares = new LocalShares({ app: { hsdk }, sdk: { videos: { storage: videos } } } as unknown as Platform);
  await shares.init();
  return shares;
}

function post(txid: string, more: object = {}): hShare {
  const made = new hShare();
  made._import({ txid, address, u: LINK, c: "Birds", t: ["x"], ...more });
  return made;
}

const contentOf = async (shares: LocalShares, id: string): Promise<string> => {
  const { video } = shares.getVideo(id) as { video: FileEntry };
  return new Promise<string>((done, fail) => video.file((file) => void file.text().then(done), fail));
};

beforeEach(async () => {
  downloadEnd = "complete";
  const root = await openRootFolder();
  await new Promise<void>((done) =>
    root.getDirectory(
      "posts",
      {},
      (folder) => folder.removeRecursively(done),
      () => done(),
    ),
  );
  const entry = Object.getPrototypeOf(Object.getPrototypeOf(root));
  entry.toInternalURL = entry.toURL;
  vi.stubGlobal("cordova", { file: { dataDirectory: root.toURL() } });
  vi.stubGlobal("resolveLocalFileSystemURL", page.webkitResolveLocalFileSystemURL.bind(page));
  vi.stubGlobal("FileTransfer", FileTransfer);
  vi.spyOn(console, "warn").mockImplementation(() => {});
  hsdk = new hSDK({ app: { user: { address: { value: null } } } as Host });
  hsdk.userInfo.insertFromResponseSmall([{ address, id: 1, n: "Boris" }]);
  videos = { [LINK]: { data: { original: server } } };
});
afterEach(() => {
  vi.unstubAllGlobals();
  delete page.peertubeglobalcache;
});

test("a saved post and its video are available after a restart, until the post is deleted", async () => {
  const shares = await restart();
  const progress = vi.fn();
  const saving = shares.saveShare(post("p1"), { resolutionId: 720, progress });
  await expect(shares.saveShare(post("p1"))).rejects.toBe("saving");
  await saving;
  await expect(shares.saveShare(post("p1"))).rejects.toBe("Saved");
  expect(progress).toHaveBeenCalledWith("video", 100);

  hsdk = new hSDK({ app: { user: { address: { value: null } } } as Host });
  delete page.peertubeglobalcache;
  const later = await restart();
  expect(later.getShare("p1")).toMatchObject({ id: "p1", share: { share: { c: "Birds" }, user: { n: "Boris" } } });
  expect(hsdk.userInfo.get(address)?.name).toBe("Boris");
  expect([await contentOf(later, "v1"), later.getTotalSize()]).toEqual(["video of 720.mp4", 16]);
  expect(page.peertubeglobalcache.v1.previewPath).toMatch(/^filesystem:.*preview.jpg$/);
  await later.deleteAll();
  expect((await restart()).getShareIds()).toEqual([]);
});

test.for(["lost", "silent"] as const)(
  "an interrupted download (%s) leaves no files, and can be repeated",
  async (how) => {
    downloadEnd = how;
    const shares = await restart();
    const options: SaveOptions = { resolutionId: 360, progress: vi.fn() };
    const saving = shares.saveShare(post("p1", { m: "a long text ".repeat(50) }), options);
    if (how === "lost") await expect(saving).rejects.toEqual({ code: 3 });
    else await vi.waitFor(() => expect(options.progress).toHaveBeenCalled());
    expect(shares.status("p1")).toBe(how === "lost" ? "cansave" : "saving");

    const later = await restart();
    expect(later.status("p1")).toBe("cansave");
    downloadEnd = "complete";
    await later.saveShare(post("p1"), { resolutionId: 720 });
    expect(await contentOf(await restart(), "v1")).toBe("video of 720.mp4");
  },
);

test("ids from servers can't lead into another post, and a post is not saved without its video", async () => {
  const shares = await restart();
  await shares.saveShare(post("victim"), { resolutionId: 720 });
  const cases: [object | undefined, number, unknown][] = [
    [{ ...server, uuid: "../../victim" }, 720, new Error("not a name for a file")],
    [server, 1080, "fileDownloadUrl"],
    [undefined, 720, "originalinfo"],
  ];
  for (const [original, resolutionId, reason] of cases) {
    videos = { [LINK]: { data: { original } } };
    const now = await restart();
    await expect(now.saveShare(post("p1"), { resolutionId })).rejects.toEqual(reason);
    expect((await restart()).getShareIds()).toEqual(["victim"]);
  }
  expect(await contentOf(await restart(), "v1")).toBe("video of 720.mp4");

  videos = { [LINK]: { data: { original: { ...server, thumbnailPath: "/no-picture" } } } };
  const last = await restart();
  await last.saveShare(post("p2"), { doNotSaveMedia: true });
  await last.saveShare(post("p1"), { resolutionId: 360 });
  const { videos: saved } = (await restart()).getShare("p1")!;
  expect(saved!.v1.infos!.thumbnail).toBe("https://videos.example/no-picture");
  expect((await restart()).getShare("p2")!.videos).toEqual({});
});

test("pictures are saved unchanged, and one that can't be loaded keeps its URL", async () => {
  vi.stubGlobal("fetch", async (url: string) => new Response("x", { status: url.includes("gone") ? 404 : 200 }));
  const images = [`${location.origin}/a.png`, `${location.origin}/gone.png`];
  await (await restart()).saveShare(post("p1", { u: "", i: images }));
  const { i } = (await restart()).getShare("p1")!.share.share;
  expect(i).toEqual([expect.stringMatching(/^data:.*;base64,eA==$/), images[1]]);
});
