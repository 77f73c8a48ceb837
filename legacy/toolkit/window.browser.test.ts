import { beforeEach, expect, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { wnd } from "./index";

document.documentElement.classList.add("mobile");
const container = Object.assign(document.createElement("div"), { id: "windowsContainer" });
const actions = { offScroll: vi.fn(), onScroll: vi.fn() };
const app = {
  localization: { e: (key: string) => (key === "close" ? "Close" : "") },
  el: { windows: container },
  actions,
};
const open = (options: object) =>
  new Promise<ReturnType<typeof wnd>>((clbk) => wnd({ app: app as any, content: "<p>Text</p>", ...options, clbk }));
const click = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();
const isGone = () => expect.poll(() => container.children.length).toBe(0);

beforeEach(async () => {
  await page.viewport(400, 500);
  vi.clearAllMocks();
  localStorage.clear();
  document.body.replaceChildren(container);
});

test("a window prevents scrolling the page, and reports once that it was closed", async () => {
  const [closecross, close, onclose, essenseDestroy] = Array.from({ length: 4 }, () => vi.fn());
  const header = `A & B <img src=x onerror="alert(1)">`;
  const shown = await open({ header, closecross, close, onclose });
  shown.essenseDestroy = essenseDestroy;
  expect(document.querySelector(".wndheader")!.textContent).toBe("A & B ");
  expect(document.querySelector("[onerror]")).toBeNull();
  await expect.poll(() => document.querySelector(".wnd")!.className).toBe("wnd sette");
  expect(actions.offScroll).toHaveBeenCalledExactlyOnceWith(shown.el);
  click(".wndback");
  shown.close(true);
  await isGone();
  for (const call of [closecross, close, onclose, essenseDestroy, actions.onScroll])
    expect(call).toHaveBeenCalledOnce();
  expect(shown.el).toBeUndefined();
});

test("a button runs its action, or closes the window if it has none", async () => {
  const fn = vi.fn();
  const opener = document.body.appendChild(document.createElement("button"));
  opener.focus();
  const buttons = { save: { text: "Save", fn }, close: { html: "<b>Leave</b>", class: "red" } };
  const shown = await open({ buttons });
  expect([...document.querySelectorAll(".button")].map((button) => button.textContent)).toEqual(["Save", "Leave"]);
  shown.buttonState("save", () => false);
  expect(document.querySelector("[bi=save].disabled")).not.toBeNull();
  click("[bi=save]");
  expect(fn).toHaveBeenCalledExactlyOnceWith(shown.el, shown);
  await userEvent.keyboard("{Tab}{Tab}{Tab}{Enter}"); // skips the close button and the first button
  await isGone();
  expect(document.activeElement).toBe(opener);
});

test("a minimized window allows scrolling the page, and new windows are placed before it", async () => {
  const first = await open({ allowHide: true });
  click(".hideButton");
  expect(document.querySelector(".hiddenState .rolledUp")).not.toBeNull();
  expect(actions.onScroll).toHaveBeenCalledOnce();
  const second = await open({ noButtons: true });
  expect([...container.children]).toEqual([second.el, first.el]);
  click(".expandButton");
  expect(document.querySelector(".hiddenState, .rolledUp")).toBeNull();
  first.close();
  second.close();
  await isGone();
});

test("a small window keeps its position and doesn't prevent scrolling the page", async () => {
  const expand = vi.fn();
  const shown = await open({ pip: true, expand });
  click("._changeplace");
  expect(localStorage.getItem("pipposition")).toBe("bottom");
  shown.close();
  await isGone();
  await open({ pip: true, expand });
  expect(document.querySelector(".pipmini[position=bottom]")).not.toBeNull();
  click("._expand");
  await isGone();
  await expect.poll(() => expand.mock.calls.length).toBe(1);
  expect(actions.offScroll).not.toHaveBeenCalled();
});

test("redrawing the content keeps the scroll position", async () => {
  const content = `<div class="list" style="height: 50px; overflow: auto"><div style="height: 500px"></div></div>`;
  const shown = await open({ content, scrollers: ".list" });
  const list = () => document.querySelector(".list")!;
  const before = list();
  before.scrollTop = 100;
  shown.redraw();
  expect(list()).not.toBe(before);
  expect(list().scrollTop).toBe(100);
  shown.close();
  await isGone();
});

test("on phones, a swipe closes the window if its content is scrolled to the top", async () => {
  const content = `<div style="height: 900px">Text</div>`;
  const shown = await open({ content, class: "normalizedmobile", noButtons: true });
  const area = document.querySelector<HTMLElement>(".wndcontent")!;
  Object.assign(area.style, { position: "fixed", inset: "0", overflow: "auto", overscrollBehavior: "none" });
  async function swipeDown(): Promise<void> {
    for (const [i, y] of [100, 130, 180, 260].entries())
      await cdp().send("Input.dispatchTouchEvent", {
        type: i ? "touchMove" : "touchStart",
        touchPoints: [{ x: 200, y }],
      });
    await cdp().send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  }
  area.scrollTop = 300;
  await swipeDown();
  expect(shown.el).toBeDefined();
  area.scrollTop = 0;
  await swipeDown();
  await isGone();
});
