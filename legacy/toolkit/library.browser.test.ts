/** On pages that load the document-scripting library, callers hand in and get its selections. */
import jQuery from "jquery";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { dialog, menuDialog, successCheck } from "./index.ts";

Object.assign(globalThis, { jQuery });
afterAll(() => void Reflect.deleteProperty(globalThis, "jQuery"));
beforeEach(() => document.body.replaceChildren());

test("dialogs", () => {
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

test("places for what is shown", async () => {
  const place = jQuery("<div>").appendTo("body");
  successCheck({ el: place });
  await expect.poll(() => place.children().length).toBe(1);
});
