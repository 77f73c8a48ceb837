import { createPinia, setActivePinia } from "pinia";
import { afterEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, nextTick } from "vue";
import { settings } from "#shared/config/settings";
import { useThemeStore } from "#shared/ui/theme";
import EmojiPicker from "./EmojiPicker.vue";
import { computePickerPosition } from "./pickerPosition";
import { searchEmojis } from "./searchEmojis";

test("search finds emoji by keywords in both languages, then whole categories", () => {
  expect(searchEmojis("ok")).toEqual(["👍", "👌", "💔", "👀"]);
  expect(searchEmojis("Food")).toHaveLength(48);
  expect(searchEmojis("спасибо")).toContain("🙏");
  expect(searchEmojis("  ")).toEqual([]);
});

test.each([
  [
    { isMobile: true, mode: "reaction", x: 0, y: 700 },
    [390, 800],
    { top: expect.stringContaining("min(328px"), height: "360px" },
  ],
  [{ isMobile: true, mode: "reaction", x: 0, y: 100 }, [390, 800], { top: expect.stringContaining("min(112px") }],
  [
    { isMobile: false, mode: "input", x: 1100, y: 300 },
    [1280, 800],
    { left: "902px", top: expect.stringContaining("min(312px") },
  ],
] as const)("opens beside its anchor and inside the window: %o", (anchor, [width, height], expected) => {
  vi.stubGlobal("innerWidth", width);
  vi.stubGlobal("innerHeight", height);
  expect(computePickerPosition(anchor)).toMatchObject(expected);
  vi.unstubAllGlobals();
});

let unmount = () => {};
afterEach(() => unmount());

test("the picker works by keyboard, and closes after a reaction", async () => {
  const pinia = createPinia();
  setActivePinia(pinia);
  useThemeStore().addRecentEmoji("🔥");
  const [onSelect, onClose] = [vi.fn<(emoji: string) => void>(), vi.fn<() => void>()];
  const app = createApp(EmojiPicker, { show: true, x: 10, y: 10, onSelect, onClose }).use(pinia);
  app.mount(document.body.appendChild(document.createElement("div")));
  unmount = () => app.unmount();

  await expect.element(page.getByRole("region", { name: "Recent" }).getByRole("button")).toHaveTextContent("🔥");
  await expect.element(page.getByRole("searchbox")).toHaveFocus();
  await userEvent.keyboard("hundred");
  await userEvent.keyboard("{ArrowDown}{Enter}");
  expect(onSelect).toHaveBeenCalledExactlyOnceWith("💯");
  expect(onClose).toHaveBeenCalledOnce();
});

test("emoji don't move when stickers appear, and the search stays visible above a keyboard", async () => {
  settings.emojiPictures = "pictures.test";
  [settings.gifService, settings.gifServiceKey] = ["gifs.test", "key"];
  await page.viewport(390, 800);
  vi.spyOn(HTMLImageElement.prototype, "src", "set").mockReturnValue(); // the pictures are never loaded
  const [onSelect, onClose] = [vi.fn<(emoji: string) => void>(), vi.fn<() => void>()];
  const onSelectKitchen = vi.fn<(imageUrl: string) => void>();
  const listeners = { onSelect, onSelectKitchen, onClose };
  const app = createApp(EmojiPicker, { show: true, mode: "input", ...listeners }).use(createPinia());
  app.mount(document.body.appendChild(document.createElement("div")));
  unmount = () => app.unmount();

  const emoji = page.getByRole("button", { name: "😭", exact: true }).element();
  emoji.scrollIntoView({ block: "end", behavior: "instant" });
  await new Promise(requestAnimationFrame); // the grid handles the scroll event
  const { left, bottom } = emoji.getBoundingClientRect();
  const { top } = page.getByRole("dialog").element().getBoundingClientRect();
  for (let tap = 0; tap < 3; tap++) {
    (document.elementFromPoint(left + 9, bottom - 9) as HTMLElement).click();
    await nextTick();
  }
  expect(onSelect.mock.calls).toEqual([["😭"], ["😭"], ["😭"]]);
  (document.elementFromPoint(60, top - 20) as HTMLElement).click(); // a tap that was meant for the chat
  expect(onClose).toHaveBeenCalledOnce();
  const pressSticker = () => (document.elementFromPoint(60, top - 20) as HTMLElement).click();
  const countAfterPress = () => {
    pressSticker();
    return onSelectKitchen.mock.calls.length;
  };
  await expect.poll(countAfterPress).toBe(1);
  for (const name of ["GIF", "😀"]) {
    (page.getByRole("tab", { name }).element() as HTMLElement).click();
    await nextTick();
  }
  pressSticker(); // they have just appeared again
  expect(onSelectKitchen).toHaveBeenCalledOnce();

  const { style } = document.documentElement;
  style.setProperty("--app-bottom-inset", "500px"); // an open keyboard
  style.setProperty("--message-input-height", "60px");
  await expect.poll(() => page.getByRole("dialog").element().getBoundingClientRect().top).toBe(0);
  style.cssText = "";
});

test("search results stay visible above the keyboard of a phone in landscape", async () => {
  settings.emojiPictures = "pictures.test";
  [settings.gifService, settings.gifServiceKey] = ["gifs.test", "key"];
  await page.viewport(844, 180);
  const app = createApp(EmojiPicker, { show: true, mode: "input", x: 300, y: 130 }).use(createPinia());
  app.mount(document.body.appendChild(document.createElement("div")));
  unmount = () => app.unmount();
  await page.getByRole("searchbox").fill("ok");
  const emoji = page.getByRole("button", { name: "👍", exact: true }).element();
  const isInSight = () => {
    const { left, top } = emoji.getBoundingClientRect();
    return emoji.contains(document.elementFromPoint(left + 9, top + 21));
  };
  await expect.poll(isInSight).toBe(true);
});
