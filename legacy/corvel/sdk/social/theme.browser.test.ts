import { beforeEach, expect, test, vi } from "vitest";
import type { Platform } from "../../platform";

Object.assign(globalThis, { desktopIpc: {} });
const { syncStorage } = await import("#entities/platform/syncStorage");
const { Theme } = await import("./theme");
const { UiScale } = await import("./uiScale");

const emit = vi.fn();
const app = { localization: { e: (key: string) => key }, apps: { emit } };
const platform = { app, matrixchat: { changeTheme() {} } } as unknown as Platform;
const root = document.documentElement;
beforeEach(() => localStorage.clear());

test("a theme changes the page and the browser's bars, and is synchronized across tabs", () => {
  document.head.insertAdjacentHTML(
    "beforeend",
    `<meta name="theme-color" content=""><meta name="theme-color" content="" media="print"><style>:root[theme="black"] { --text: 5px }</style>`,
  );
  const theme = new Theme(platform);
  expect(theme.getstyle("--text")).toBe("");
  theme.load();
  expect([theme.current, root.getAttribute("theme")]).toEqual(["white", ""]);
  theme.set("black");
  theme.set("constructor");
  const tags = document.querySelectorAll<HTMLMetaElement>("meta[name=theme-color]");
  expect([...tags].map(({ content }) => content)).toEqual(["#1e2235", "#1e2235"]);
  expect([localStorage.usertheme, theme.getstyle("--text")]).toEqual(["black", "5px"]);
  expect(emit).toHaveBeenLastCalledWith("theme", theme.all.black);

  syncStorage.init();
  localStorage.usertheme = "gray";
  dispatchEvent(new StorageEvent("storage", { key: "usertheme", oldValue: "black", newValue: "gray" }));
  expect([theme.current, root.getAttribute("theme")]).toEqual(["gray", "gray"]);
});

test("the zoom changes by one step per key press or wheel event, even after repeated starts", () => {
  const scale = new UiScale(platform);
  for (let start = 0; start < 2; start++) {
    scale.load();
    scale.listenScalingEvents();
  }
  const press = (keyCode: number, ctrlKey = true) => dispatchEvent(new KeyboardEvent("keydown", { keyCode, ctrlKey }));
  const after = [() => press(187), () => press(187, false), () => press(107), () => press(187), () => press(189)];
  const seen = after.map((act) => act() && scale.current);
  expect(seen).toEqual(["large", "large", "extraLarge", "extraLarge", "large"]);
  expect(root.currentCSSZoom).toBe(1.25);

  dispatchEvent(new WheelEvent("wheel", { deltaY: -1, ctrlKey: true }));
  expect([scale.current, root.classList.contains("scroll-lock")]).toEqual(["extraLarge", true]);
  dispatchEvent(new WheelEvent("wheel", { deltaY: -1 }));
  expect([localStorage.uiscale, root.classList.contains("scroll-lock")]).toEqual(["extraLarge", false]);
});
