import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { createApp, h, ref } from "vue";
import { useLostFocus } from "./lostFocus";

test("a button that is disabled while it works gets the focus back afterwards", async () => {
  const isBusy = ref(false);
  const setup = () => {
    useLostFocus();
    return () =>
      h("section", { tabindex: -1 }, h("button", { disabled: isBusy.value, onClick: () => (isBusy.value = true) }));
  };
  createApp({ setup }).mount(document.body.appendChild(document.createElement("main")));
  await page.getByRole("button").click();
  await new Promise((resolve) => setTimeout(resolve, 400)); // long enough to move a lost focus to the section
  isBusy.value = false;
  await expect.element(page.getByRole("button"), { timeout: 2000 }).toHaveFocus();
});
