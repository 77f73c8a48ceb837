import { createPinia } from "pinia";
import { afterEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { createApp, h, type App } from "vue";
import VideoPlayer from "./VideoPlayer.vue";

let app: App;
afterEach(() => {
  app.unmount();
  vi.restoreAllMocks();
});

test("a video shows its picture, plays after a click, and has a link to its page", async () => {
  const fetch = vi.spyOn(globalThis, "fetch").mockResolvedValue(Response.json({ previewPath: "/previews/1a2b.jpg" }));
  const container = document.body.appendChild(document.createElement("div"));
  app = createApp(() => h(VideoPlayer, { url: "peertube://tube.example/1a2b" })).use(createPinia());
  app.mount(container);
  const play = page.getByRole("button", { name: "Play" });
  await expect.element(play).toBeVisible();
  await expect.poll(() => container.querySelector("img")?.src).toBe("https://tube.example/previews/1a2b.jpg");
  expect(fetch.mock.lastCall![0]).toBe("https://tube.example/api/v1/videos/1a2b");
  expect(container.querySelector("iframe")).toBeNull();

  await play.click();
  await expect
    .poll(() => container.querySelector("iframe")?.src)
    .toBe("https://tube.example/videos/embed/1a2b?autoplay=1");
  expect([...container.querySelector("iframe")!.sandbox]).not.toContain("allow-top-navigation");

  const open = vi.spyOn(window, "open").mockReturnValue(null);
  await page.getByRole("link", { name: "Open externally" }).click();
  expect(open).toHaveBeenCalledWith("https://tube.example/videos/watch/1a2b", "_blank", "noopener,noreferrer");
});
