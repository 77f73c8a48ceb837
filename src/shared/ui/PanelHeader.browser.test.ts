import { createPinia } from "pinia";
import { afterEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { createApp, defineComponent, h, ref, type App } from "vue";
import PanelHeader from "./PanelHeader.vue";

let app: App;
afterEach(() => app.unmount());

/** Two buttons. Each is replaced by the page that it opens, and the search page has a field that takes the focus. */
const Screen = defineComponent(() => {
  const opened = ref("");
  return () =>
    opened.value
      ? [
          h(PanelHeader, { title: opened.value, onLeave: () => (opened.value = "") }),
          opened.value === "Search" && h("input", { onVnodeMounted: ({ el }) => el!.focus() }),
        ]
      : ["Search", "Storage"].map((name) => h("button", { onClick: () => (opened.value = name) }, name));
});

test("the title of a new page gets the focus, unless a field of the page has it", async () => {
  app = createApp(Screen);
  app.use(createPinia()).mount(document.body.appendChild(document.createElement("main")));
  await page.getByRole("button", { name: "Storage" }).click();
  const focused = () => document.activeElement?.localName;
  await expect.poll(focused).toBe("h1");

  await page.getByRole("button", { name: "Go back" }).click();
  await page.getByRole("button", { name: "Search" }).click();
  await new Promise((done) => setTimeout(done, 500)); // twice as long as a title waits
  expect(focused()).toBe("input");
});
