import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, h, ref, shallowRef, type App } from "vue";
import { leaveChat } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { loadCurrentTexts } from "#shared/i18n/index";
import { MediaViewer } from "./index";

let app: App;
const items = shallowRef<DisplayMessage[]>([]);
const current = ref<string>();

/** Not sent yet, so the file is available locally. */
async function picture(name: string): Promise<DisplayMessage> {
  const canvas = new OffscreenCanvas(300, 200);
  canvas.getContext("2d")!.fillRect(0, 0, 300, 200);
  const url = URL.createObjectURL(await canvas.convertToBlob());
  const fileInfo = { name, type: "image/png", size: 1, url, w: 300, h: 200, caption: `About ${name}` };
  const rest = { roomId: "!r", senderId: "Ben", content: "", timestamp: 1, status: "sending", type: "image" } as const;
  return { id: name, fileInfo, ...rest };
}

beforeEach(async () => {
  await loadCurrentTexts();
  await page.viewport(800, 600);
  document.body.replaceChildren(document.createElement("main"));
  items.value = await Promise.all(["one", "two", "three", "four", "five"].map(picture));
  current.value = undefined;
  app = createApp(() => [
    h("button", { onClick: () => (current.value = "three") }, "Open"),
    h(MediaViewer, { items: items.value, current: current.value, onClose: () => (current.value = undefined) }),
  ]);
  app.use(createPinia()).mount("main");
  await page.getByRole("button", { name: "Open" }).click();
});
afterEach(() => {
  app.unmount();
  leaveChat();
  vi.restoreAllMocks();
});

const shown = (name: string) => page.getByText(`About ${name}`);
const photo = page.getByRole("img", { name: "Photo" });

interface Finger {
  x: number;
  y: number;
  id?: number;
}
function touch(type: "down" | "move" | "up", { x, y, id = 1 }: Finger): void {
  const at = { clientX: x, clientY: y, pointerId: id, isPrimary: id === 1, pointerType: "touch" };
  const options = { ...at, buttons: type === "up" ? 0 : 1, bubbles: true };
  document.querySelector(".area")!.dispatchEvent(new PointerEvent(`pointer${type}`, options));
}
function swipe(x: number, y = 0): void {
  touch("down", { x: 200, y: 200 });
  touch("move", { x: 200 + x, y: 200 + y });
  touch("up", { x: 200 + x, y: 200 + y });
}
const scale = () => new DOMMatrix(getComputedStyle(document.querySelector("[role=dialog] img")!).transform).a;

test("arrow keys show the next items, and Escape closes the viewer and restores the focus", async () => {
  await expect.element(shown("three")).toBeVisible();
  await expect.element(page.getByText("3 / 5")).toBeVisible();
  await expect.element(photo).toBeVisible();
  await userEvent.keyboard("{ArrowRight}{ArrowRight}{ArrowRight}");
  await expect.element(shown("five")).toBeVisible();
  await userEvent.keyboard("{ArrowLeft}");
  await expect.element(page.getByText("4 / 5")).toBeVisible();
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  await expect.element(page.getByRole("button", { name: "Open" })).toHaveFocus();
});

test("keys still work after the last clicked button has disappeared", async () => {
  await page.getByRole("button", { name: "Next" }).click();
  await page.getByRole("button", { name: "Next" }).click();
  await expect.element(shown("five")).toBeVisible();
  await userEvent.keyboard("{ArrowLeft}");
  await expect.element(shown("four")).toBeVisible();
});

test("other new and deleted messages don't change the picture, and deleting its message closes the viewer", async () => {
  await expect.element(shown("three")).toBeVisible();
  items.value = items.value.slice(1);
  await expect.element(page.getByText("2 / 4")).toBeVisible();
  await expect.element(shown("three")).toBeVisible();
  items.value = items.value.filter(({ id }) => id !== "three");
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  expect(current.value).toBeUndefined();
});

test("swiping sideways shows the next item, and swiping vertically closes the viewer", async () => {
  swipe(50);
  swipe(0, 70);
  await expect.element(shown("three")).toBeVisible();
  swipe(-70);
  await expect.element(shown("four")).toBeVisible();
  swipe(70);
  await expect.element(shown("three")).toBeVisible();
  swipe(30, 90);
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
});

test("pinching zooms up to 4 times, and dragging moves the enlarged picture", async () => {
  await expect.element(photo).toBeVisible();
  const spread = (from: number, to: number) => {
    touch("down", { x: 100, y: 200 });
    touch("down", { x: 100 + from, y: 200, id: 2 });
    touch("move", { x: 100 + to, y: 200, id: 2 });
    touch("up", { x: 100 + to, y: 200, id: 2 });
    touch("up", { x: 100, y: 200 });
  };
  spread(100, 300);
  await expect.poll(scale).toBeCloseTo(3);
  swipe(-90, 0);
  await expect.element(shown("three")).toBeVisible();
  spread(100, 300);
  await expect.poll(scale).toBe(4);
  spread(400, 103);
  await expect.poll(scale).toBe(1);
  spread(100, 120);
  await expect.poll(scale).toBeCloseTo(1.2);
});

test("a double tap zooms in, and another one zooms out", async () => {
  await expect.element(photo).toBeVisible();
  const tapAt = (time: number) => {
    const click = new MouseEvent("click", { bubbles: true });
    Object.defineProperty(click, "timeStamp", { value: time });
    photo.element().dispatchEvent(click);
  };
  [0, 200].forEach(tapAt);
  await expect.poll(scale).toBe(2);
  [600, 1000, 1200].forEach(tapAt);
  await expect.poll(scale).toBe(1);
});
