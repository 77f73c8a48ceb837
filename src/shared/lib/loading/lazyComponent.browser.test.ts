import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { createApp, h, ref } from "vue";
import { lazyComponent, cancelableLoading } from "./lazyComponent";

test("a part that is still loading no longer opens after the user has pressed a key", async () => {
  const isOpen = ref(true);
  const Late = lazyComponent(() => new Promise(() => {}), cancelableLoading);
  const app = createApp(() => h(Late, { onClose: () => (isOpen.value = false) }));
  app.mount(document.body);
  const type = async () => (await userEvent.keyboard("a"), isOpen.value);
  await expect.poll(type).toBe(false);
  app.unmount();
});
