import { afterEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { createPinia } from "pinia";
import { createApp, h, type App } from "vue";
import ArticleBody from "./ArticleBody.vue";

let app: App | undefined;
afterEach(() => {
  app?.unmount();
  vi.restoreAllMocks();
});

function show(message: string): HTMLElement {
  const container = document.body.appendChild(document.createElement("div"));
  app = createApp(() => h(ArticleBody, { message })).use(createPinia());
  app.onUnmount(() => container.remove());
  app.mount(container);
  return container;
}

const article = (...blocks: [type: string, data: object][]) =>
  JSON.stringify({ blocks: blocks.map(([type, data]) => ({ type, data })) });

test("an article shows its pictures, but can't run scripts or cover the page", async () => {
  const HOST = "evil.example";
  const cover = `style="position:fixed;inset:0" class="scrim"`;
  const hostile = [
    `<script>ran = 1</script>`,
    `<img src="https://${HOST}/1.png" onerror="ran = 1">`,
    `<img src="x" onerror="ran = 1">`,
    `<svg onload="ran = 1"><script>ran = 1</script></svg>`,
    `<div ${cover}><b ${cover} onclick="ran = 1">bold</b></div>`,
    `<style>* { background: url(https://${HOST}/2.png) }</style>`,
    `<iframe src="https://${HOST}/3"></iframe><form action="https://${HOST}/4"><input name="key"></form>`,
    `<a href="javascript:ran = 1">one</a><a href="/two">two</a><a href="#three">three</a>`,
    `<a href=" java&#10;script:ran = 1">four</a><a href="data:text/html,five">five</a>`,
  ].join("");
  const container = show(
    article(
      ["paragraph", { text: hostile }],
      ["header", { text: hostile, level: "1><script>" }],
      ["list", { items: [hostile, { content: hostile }] }],
      ["quote", { text: hostile, caption: hostile }],
      ["code", { code: hostile }],
      ["image", { file: { url: `https://${HOST}/5.png` }, caption: hostile }],
      ["image", { file: { url: "javascript:ran = 1" } }],
      ["linkTool", { link: "javascript:ran = 1", meta: { title: hostile } }],
      [
        "linkTool",
        { link: "https://good.example/", meta: { title: hostile, image: { url: `https://${HOST}/6.png` } } },
      ],
    ),
  );
  await expect.element(page.getByText("boldonetwothreefourfive").first()).toBeVisible();

  const shown = [...container.querySelectorAll("*")];
  expect(shown.flatMap((element) => element.getAttributeNames()).filter((name) => /^on|style/.test(name))).toEqual([]);
  expect(container.querySelectorAll("script, style, iframe, form, input, .scrim")).toHaveLength(0);
  const pictures = [...container.querySelectorAll<HTMLElement & { src: string }>("[src]")].map(({ src }) => src);
  expect(pictures).toEqual([`https://${HOST}/5.png`, `https://${HOST}/6.png`]);
  const targets = [...container.querySelectorAll("[href]")].map((link) => link.getAttribute("href"));
  expect(targets).toEqual(["https://good.example/"]);
  expect("ran" in globalThis).toBe(false);
});

test("unclosed tags don't multiply the elements", async () => {
  const tags = Array.from({ length: 1000 }, (_, i) => `<b class=${i}>`).join("");
  const container = show(
    article(["paragraph", { text: `<p>${tags}</p>${"<p>x".repeat(1000)} 1 < 2 <!-- no --> end` }]),
  );
  await expect.element(page.getByText("1 < 2  end")).toBeVisible();
  expect(container.querySelectorAll("*").length).toBeLessThan(2000);
});

test("links in articles and plain texts open outside of the application", async () => {
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  show(article(["paragraph", { text: `<a HREF="HTTPS://boats.example/north" target="_self">boats</a>` }]));
  await page.getByRole("link", { name: "boats" }).click();
  expect(open).toHaveBeenLastCalledWith("HTTPS://boats.example/north", "_blank", "noopener,noreferrer");
  app!.unmount();

  const container = show("Two lines,\nsee www.boats.example/south <b>");
  expect(container.textContent).toBe("Two lines,\nsee www.boats.example/south <b>");
  await page.getByRole("link").click();
  expect(open).toHaveBeenLastCalledWith("https://www.boats.example/south", "_blank", "noopener,noreferrer");
});
