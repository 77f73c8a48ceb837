/** On pages with jQuery, the toolkit accepts and returns its selections. */
import jQuery from "jquery";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import {
  dialog,
  initUpload,
  inputDialogNew,
  menuDialog,
  Parameter,
  ParametersLive,
  search,
  successCheck,
  tooltip,
  wnd,
} from "./index";
import { startPage } from "./page";

Object.assign(globalThis, { jQuery });
afterAll(() => void Reflect.deleteProperty(globalThis, "jQuery"));
beforeEach(() => document.body.replaceChildren());

test("callbacks of dialogs get jQuery selections, and a click that jQuery triggers closes them", () => {
  const clbk = vi.fn((element: any) => element.find(".text").text("changed"));
  const success = vi.fn((question: any) => question.el.hasClass("one"));
  dialog({ html: "text", class: "one", clbk, success });
  expect(jQuery(".dialog .text").text()).toBe("changed");
  jQuery(".btn1").trigger("click");
  expect(success).toHaveReturnedWith(true);
  const action = vi.fn((close: () => void) => close());
  menuDialog({ items: [{ text: "Save", action }] });
  jQuery(".item").first().trigger("click");
  expect(action).toHaveBeenCalledOnce();
  expect(document.querySelector(".dialog")).toBeNull();
});

test("content is added to a container that jQuery has selected", async () => {
  const container = jQuery("<div>").appendTo("body");
  vi.useFakeTimers({ toFake: ["setTimeout"] }); // on a busy machine, the check mark could be gone before the check
  successCheck({ el: container });
  await new Promise(requestAnimationFrame);
  expect(container.children().length).toBe(1);
  vi.useRealTimers();
});

test("windows, tooltips and search boxes accept and return jQuery selections", async () => {
  const [clbk, shown, fastsearch] = [vi.fn(), vi.fn(), vi.fn()];
  const container = jQuery("<div>").appendTo("body");
  const app: any = { localization: { e: (key: string) => key } };
  wnd({ app, content: "<p>Text</p>", el: container, clbk });
  await expect.poll(() => clbk.mock.calls.length).toBe(1);
  const [window, element] = clbk.mock.lastCall!;
  expect(window.find("p").text()).toBe(element.find("p").text());

  tooltip({ el: element, content: "Told", event: "show", clbk: shown });
  element.trigger("show");
  await expect.poll(() => shown.mock.lastCall?.[0].el.text()).toBe("Told");

  search(container, { time: 0, events: { fastsearch } });
  container.find("input").val("ab").trigger("keyup");
  expect(fastsearch.mock.lastCall![0]).toBe("ab");
});

test("form fields react to events that jQuery triggers", async () => {
  const form = jQuery("<div>").appendTo("body");
  const onFocus = vi.fn((field: any) => field.val("5").trigger("change"));
  const field = new Parameter({ onFocus });
  form.html(field.input());
  ParametersLive([field], form);
  form.find("input").trigger("focus");
  expect([field.value, (field.el as any).val()]).toEqual([5, "5"]);

  const onSuccess = vi.fn();
  initUpload({ el: form, onSuccess });
  form.find("[type=file]").trigger("change");
  expect(onSuccess).toHaveBeenCalledOnce();

  const success = vi.fn();
  inputDialogNew({ values: [{ dollars: true }], mmoneyparam: { precision: 2 }, success });
  jQuery(".dialog input").val("7").trigger("change");
  jQuery(".btn1").trigger("click");
  expect(success).toHaveBeenCalledWith([7]);
});

test('jQuery handlers get "dragout" events', () => {
  startPage();
  expect(jQuery).toHaveProperty("browser.webkit", true);
  const left = vi.fn();
  const zone = jQuery("<div>").appendTo("body").on("dragout", left);
  for (const target of [zone[0], document.body]) target.dispatchEvent(new DragEvent("dragover", { bubbles: true }));
  expect(left).toHaveBeenCalledOnce();
});
