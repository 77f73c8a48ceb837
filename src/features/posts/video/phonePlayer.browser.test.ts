import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { createApp, h, type App } from "vue";
import { sound } from "#features/playback/testSound";
import { LegacyInstanceBridge } from "#entities/platform/legacyApp";
import { storeTorMode } from "#shared/native/torChoice";
import VideoPlayer from "./VideoPlayer.vue";
import { videoPositions } from "./videoPositions";

vi.mock("#shared/native/platform", async (original) => ({
  ...(await original<object>()),
  isNative: true,
  isTorCapable: true,
}));

const URLS = ["peertube://tube.example/1a", "peertube://tube.example/2b"];
let files: string[];
let app: App;
const videos = () => [...document.querySelectorAll("video")];
const expand = vi.fn();

beforeEach(() => {
  const real = fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (url, options) =>
    `${url as string}`.startsWith("https://tube.example/api/v1/videos/")
      ? Response.json({ streamingPlaylists: [{ files: files.map((fileUrl) => ({ fileUrl })) }] })
      : real(url, options),
  );
});
afterEach(() => {
  app.unmount();
  vi.restoreAllMocks();
});

function show(urls: string[], rest: object = {}): void {
  const container = document.body.appendChild(document.createElement("div"));
  app = createApp(() => urls.map((url) => h(VideoPlayer, { url, ...rest }))).use(createPinia());
  app.onUnmount(() => container.remove());
  app.mount(container);
}

test("a phone plays the file itself, one at a time, and restores the position", async () => {
  await page.viewport(390, 844);
  files = [URL.createObjectURL(new Blob([sound(60)], { type: "audio/wav" }))];
  show(URLS);
  await page.getByRole("button", { name: "Play" }).first().click();
  await expect.poll(() => videos()[0]?.currentTime).toBeGreaterThan(0);
  expect(page.getByRole("status").elements()).toEqual([]);
  videos()[0].currentTime = 30;
  await expect.element(page.getByText(/0:3\d \/ 1:00/)).toBeVisible();

  await page.getByRole("button", { name: "Play" }).click();
  await expect.poll(() => videos()[1]?.currentTime).toBeGreaterThan(0);
  expect(videos()[0].paused).toBe(true);
  expect(Object.keys(videoPositions().load())).toEqual([URLS[0]]);
  app.unmount();

  show(URLS.slice(0, 1), { autoplay: true });
  await expect.poll(() => videos()[0]?.currentTime).toBeGreaterThan(29);
  expect(videos()[0].paused).toBe(false);
  LegacyInstanceBridge.setUserAddress("PBoris");
  expect(videoPositions().load()).toEqual({});
});

test("a failing file is retried three times with growing delays before the service's player is embedded", async () => {
  const waited: number[] = [];
  const real = setTimeout;
  vi.spyOn(window, "setTimeout").mockImplementation(((run: () => void, ms = 0) => {
    if (![1000, 3000, 6000].includes(ms)) return real(run, ms);
    waited.push(ms);
    return real(run);
  }) as typeof setTimeout);
  files = [URL.createObjectURL(new Blob(["no video"]))];
  show(URLS.slice(0, 1), { autoplay: true });
  await expect.poll(() => document.querySelector("iframe")?.src).toBe("https://tube.example/videos/embed/1a");
  expect(waited).toEqual([1000, 3000, 6000]);
});

test("clicking a video in a card opens the post", async () => {
  show(URLS.slice(0, 1), { inline: true, onExpand: expand });
  await page.getByRole("button", { name: "Play" }).click();
  expect(expand).toHaveBeenCalledOnce();
  expect(videos()).toEqual([]);
});

test("no external player is embedded if Tor is required", async () => {
  storeTorMode("always");
  onTestFinished(() => storeTorMode("neveruse"));
  files = [];
  show(URLS.slice(0, 1), { autoplay: true });
  await expect.element(page.getByRole("link", { name: "Open video externally" })).toBeVisible();
  expect(document.querySelector("iframe")).toBeNull();
});
