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

test("a server of the author's choice is called on a press, and the video can be seen elsewhere", async () => {
  const place = document.body.appendChild(document.createElement("div"));
  app = createApp(() => h(VideoPlayer, { url: "peertube://tube.example/1a2b" })).use(createPinia());
  app.mount(place);
  const called = () => performance.getEntriesByType("resource").some(({ name }) => name.includes("tube.example"));
  const play = page.getByRole("button", { name: "Play" });
  await expect.element(play).toBeVisible();
  expect(place.querySelector("[src]")).toBeNull();
  expect(called()).toBe(false);

  await play.click();
  await expect.poll(() => place.querySelector("iframe")?.src).toBe("https://tube.example/videos/embed/1a2b?autoplay=1");
  expect([...place.querySelector("iframe")!.sandbox]).not.toContain("allow-top-navigation");

  const open = vi.spyOn(window, "open").mockReturnValue(null);
  await page.getByRole("link", { name: "Open externally" }).click();
  expect(open).toHaveBeenCalledWith("https://tube.example/videos/watch/1a2b", "_blank", "noopener,noreferrer");
});
