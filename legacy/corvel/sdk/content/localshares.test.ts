import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Shell } from "../../../desktop/testShell";
import type { hShare } from "../../../display/index";
import { boris, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
let ids: string[];
beforeEach(async () => {
  host = await openHost();
  host.controls.autoMine(false);
  host.controls.createAccount({ secret: boris.privateKey, name: "boris" });
  const links = ["", "peertube://videos.example/v1", "peertube://videos.example/v2"];
  ids = links.map((u, n) => host.controls.publish(boris.address, "share", { c: `Birds ${n}`, u, t: ["x"], l: "en" }));
  host.controls.mine();
  await host.app.hsdk.share.load(ids);
  await host.app.hsdk.userInfo.load(boris.address);
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => host.end());

const post = (n: number) => host.app.hsdk.share.get(ids[n])!;
const saved = (txids: string[]) =>
  new Promise<hShare[]>((done) =>
    host.app.platform.sdk.node.shares.getsavedbyids({ txids }, (posts) => done(posts ?? [])),
  );

test("a browser saves posts without videos, and reports a full storage", async () => {
  const { localshares } = host.app.platform.sdk;
  vi.useFakeTimers({ toFake: ["Date"] });
  for (const n of [0, 1]) {
    vi.setSystemTime(new Date(2026, 0, n + 1));
    await localshares.saveShare(post(n), { resolutionId: 720 });
  }
  vi.useRealTimers();
  localStorage.setItem("saved2_share_a-b", "{}");
  localStorage.setItem("saved2_share_ab", "{");
  vi.spyOn(localStorage, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  await expect(localshares.saveShare(post(2))).rejects.toBe("savedPostsFull");
  const { LocalShares } = await import("./localshares");
  const tab = new LocalShares(host.app.platform); // like a tab that was opened before the other posts were saved
  await expect(tab.saveShare(post(1))).rejects.toBe("savedPostsFull");

  host.app.hsdk.clearStorageAndObjects();
  host.app.platform.sdk.localshares = new LocalShares(host.app.platform);
  await host.app.platform.sdk.localshares.init();
  expect(host.app.platform.sdk.localshares.getShareIds().toSorted()).toEqual([ids[0], ids[1]].toSorted());
  host.app.hsdk.clearStorageAndObjects();
  expect((await saved([ids[0], ids[2], ids[1]])).map(({ caption }) => caption)).toEqual(["Birds 1", "Birds 0"]);
  expect(host.app.hsdk.userInfo.get(boris.address)?.name).toBe("boris");
});

test("the desktop shell may take long to download videos, and continues a paused download", async () => {
  const shell = new Shell();
  vi.stubGlobal("desktopIpc", shell);
  vi.resetModules();
  const { LocalShares } = await import("./localshares");
  const { platform } = host.app;
  const shares = new LocalShares(platform);
  const original = { uuid: "v1" };
  platform.sdk.videos.getVideoResponse({ [post(1).url]: original });
  shell.replies = {
    saveShareData: { data: "folder" },
    saveShareVideo: { data: null },
    getVideoDownloadProgress: { data: { progress: 0.5 } },
    getShareData: { data: { id: ids[1], share: post(1).export(), user: {} } },
    getVideoData: { data: { id: "v1", infos: { videoDetails: original, masterSwarmId: "s", segments: {}, dir: "d" } } },
    getShareList: { data: { savedShares: [ids[1]], pausedShares: [{ shareId: "other", resolutionId: 360 }] } },
  };
  const after = vi.fn();
  await expect(shares.saveShare(post(1), { resolutionId: 720, after })).rejects.toBe("paused");
  expect([shares.status(ids[1]), shares.paused[ids[1]], after.mock.calls.length]).toEqual(["paused", 720, 1]);
  expect(shell.sent.map(({ action }) => action)).not.toContain("deleteShareWithVideo");

  shell.replies.saveShareVideo = { error: "no network" };
  await expect(shares.saveShare(post(1), { resolutionId: 720 })).rejects.toBe("no network");
  expect([shares.status(ids[1]), shares.paused[ids[1]]]).toEqual(["paused", 720]);
  expect(shell.sent.map(({ action }) => action)).not.toContain("deleteShareWithVideo");

  delete shell.replies.saveShareVideo;
  vi.useFakeTimers();
  const progress = vi.fn();
  const saving = shares.saveShare(post(1), { resolutionId: 720, progress });
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(progress).toHaveBeenLastCalledWith("video", 50);
  const { id, data } = shell.sent.findLast(({ action }) => action === "saveShareVideo");
  expect(data).toEqual(["folder", expect.objectContaining(original), 720]);
  shell.emit("ipc-bridge", {}, { id, data: { id: "v1" } });
  await saving;
  vi.useRealTimers();
  expect([shares.status(ids[1]), shares.getByMasterSwarmId("s")?.id]).toEqual(["saved", "v1"]);

  await shares.init();
  expect([shares.getAllVideos().length, shares.status("other")]).toEqual([1, "paused"]);
});
