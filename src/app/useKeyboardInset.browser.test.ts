import { expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import { createApp, h } from "vue";
import { useKeyboardInset } from "#app/useKeyboardInset";

test("the focused field stays visible above a keyboard that covers the page", async () => {
  const style = "height: 100vh; padding-bottom: var(--app-bottom-inset); display: grid; align-items: end";
  const app = createApp({
    setup: useKeyboardInset,
    render: () =>
      h(
        "main",
        { style },
        h("div", { style: "max-height: 100%; overflow: auto" }, [h("p", { style: "height: 90vh" }), h("input")]),
      ),
  });
  app.mount(document.body.appendChild(document.createElement("div")));
  onTestFinished(() => app.unmount());
  const field = page.getByRole("textbox");
  await field.click();

  const visible = innerHeight / 2;
  const viewport = visualViewport!;
  Object.defineProperty(viewport, "height", { configurable: true, get: () => visible });
  onTestFinished(() => void Reflect.deleteProperty(viewport, "height"));
  viewport.dispatchEvent(new Event("resize"));
  expect(field.element().getBoundingClientRect().bottom).toBeLessThanOrEqual(visible);
});
