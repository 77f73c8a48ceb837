import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { dialog, globalpreloader, menuDialog, sitemessage, successCheck, tooltipMobileDialog } from "./index";

const statusbar = { status: "dark", gallerybackground: vi.fn(), dark: vi.fn() };
const actions = { offScroll: vi.fn(), onScroll: vi.fn() };
const app = { localization: { e: (key: string) => `text of ${key}` }, actions, mobile: { statusbar } } as any;
const opener = Object.assign(document.createElement("button"), { textContent: "Open" });

beforeEach(() => {
  vi.clearAllMocks();
  Object.assign(globalThis, { app });
  localStorage.clear();
  document.body.replaceChildren(opener);
  opener.focus();
});
const isEmpty = () => expect([...document.body.children]).toEqual([opener]);
const press = (name: string) => page.getByRole("button", { name, exact: true }).click();

test("a dialog takes the focus and gives it back when it closes", async () => {
  const success = vi.fn();
  const picture = "data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=";
  dialog({ html: `<b image="${picture}">Really?</b>`, btn1text: "Yes <img>", success, removescroll: true, app });
  expect(document.querySelector(".body b")!.textContent).toBe("Really?");
  expect(document.querySelector(".dialog img")).toBeNull();
  await expect.poll(() => document.querySelector<HTMLElement>(".body b")!.style.backgroundImage).toContain(picture);
  expect(actions.offScroll).toHaveBeenCalledOnce();
  await userEvent.keyboard("{Enter}");
  expect(success).toHaveBeenCalledOnce();
  expect(document.activeElement).toBe(opener);
  expect(actions.onScroll).toHaveBeenCalledOnce();
  isEmpty();

  const onDestroy = vi.fn();
  dialog({ html: "Again?", success, onDestroy });
  await userEvent.keyboard("{Escape}");
  expect(success).toHaveBeenCalledOnce();
  expect(onDestroy).toHaveBeenCalledOnce();
  isEmpty();
});

test("a callback can keep the dialog open, and read its switch", async () => {
  const answers = vi.fn((question) => question.nomoreask === false);
  dialog({
    html: `<b class="buttons btn1 _close">Sure?</b>`,
    btn1text: "Yes",
    nomoreask: "Don't ask",
    wrap: true,
    success: answers,
  });
  await press("Yes");
  expect(document.querySelector(".dialog")).not.toBeNull();
  await press("Don't ask");
  await press("Yes");
  expect(answers).toHaveBeenCalledTimes(2);
  isEmpty();
});

test("only a click that starts on the backdrop closes the dialog", async () => {
  const { destroy } = dialog({ html: "Read me" });
  const layer = document.querySelector(".secondwrapper")!;
  const pressed = (from: Element, to: Element) => {
    for (const [type, target] of [["mousedown", from] as const, ["mouseup", to] as const])
      target.dispatchEvent(new MouseEvent(type, { bubbles: true }));
    return !document.querySelector(".dialog");
  };
  expect(pressed(layer, layer)).toBe(false);
  await new Promise((done) => setTimeout(done, 520));
  expect(pressed(document.querySelector(".body")!, layer)).toBe(false);
  expect(pressed(layer, layer)).toBe(true);
  destroy!();
});

test("a refused dialog is not shown again", async () => {
  localStorage.setItem("qu_rx", "damaged");
  dialog({ id: "a", btn2text: "Never" });
  await press("Never");
  dialog({ id: "b" });
  await press("text of close");
  expect(JSON.parse(localStorage.getItem("qu_rx")!)).toEqual({ a: true, b: true });

  const success = vi.fn();
  expect(dialog({ id: "a", alltrue: true, success }).destroy).toBeUndefined();
  expect(success).toHaveBeenCalledOnce();
  isEmpty();
  dialog({ id: "constructor", btn1text: "OK" });
  await press("OK");
  expect(localStorage.getItem("qu_rx")).not.toContain("constructor");
});

test("a menu stays open until its action closes it", async () => {
  let close: () => void;
  const items = [{ text: "<b>Save</b>", action: (done: () => void) => void (close = done) }, { text: "Nothing" }];
  menuDialog({ items });
  await userEvent.keyboard("{Enter}");
  expect(document.querySelector(".menudialog")).not.toBeNull();
  close!();
  isEmpty();
  menuDialog({ items });
  await press("Nothing");
  isEmpty();
});

test("a sheet changes the phone's status bar while it is open", async () => {
  tooltipMobileDialog({ html: "More", app });
  expect(statusbar.gallerybackground).toHaveBeenCalledOnce();
  expect(statusbar.dark).not.toHaveBeenCalled();
  document.querySelector<HTMLElement>(".closeButton button")!.click();
  expect(statusbar.dark).toHaveBeenCalledOnce();
  isEmpty();
});

test("messages are cleaned and removed once", async () => {
  const whenGone = vi.fn();
  const work = vi.fn();
  const remove = sitemessage(`<img src=x onerror="alert(1)">a &lt;b&gt; c`, whenGone, "inf", {
    action: { text: "<i>Show</i>", do: work },
  });
  expect(document.querySelector(".sitemessage .text")!.innerHTML).toBe("a &lt;b&gt; c");
  await press("<i>Show</i>");
  expect(work).toHaveBeenCalledOnce();
  remove();
  expect(whenGone).toHaveBeenCalledOnce();
  await expect.poll(() => document.querySelector(".sitemessage")).toBeNull();

  vi.useFakeTimers({ toFake: ["setTimeout"] }); // on a busy machine, the mark could be gone before the check
  sitemessage("Soon gone", null, 10);
  successCheck();
  await new Promise(requestAnimationFrame);
  expect(document.querySelector(".successCheck.active .animate")).not.toBeNull();
  vi.runAllTimers();
  vi.useRealTimers();
  await expect.poll(() => document.body.children.length).toBe(1);
});

test("the loading overlay disappears after 7 seconds unless it has to stay", async () => {
  const overlay = Object.assign(document.createElement("div"), { id: "globalpreloader" });
  document.body.append(overlay);
  vi.useFakeTimers();
  const call = async (...values: Parameters<typeof globalpreloader>) => {
    globalpreloader(...values);
    await vi.advanceTimersByTimeAsync(20);
  };
  await call(true, true);
  expect(overlay.className).toBe("dark show");
  await vi.advanceTimersByTimeAsync(5000);
  await call(true);
  await vi.advanceTimersByTimeAsync(6900);
  expect(overlay.className).toBe("show");
  await vi.advanceTimersByTimeAsync(200);
  expect(overlay.className).toBe("");
  await call(true, false, true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(overlay.className).toBe("show");
  await call(false);
  expect(overlay.className).toBe("");
  vi.useRealTimers();
});
