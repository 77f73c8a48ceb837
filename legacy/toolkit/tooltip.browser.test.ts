import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { tooltip } from "./index";

const button = (name: string) => {
  const element = Object.assign(document.createElement("button"), { textContent: name });
  document.body.append(element);
  return element;
};
const shown = () => [...document.querySelectorAll(".lighttooltip")].map(({ textContent }) => textContent);

beforeEach(() => {
  document.body.replaceChildren();
  document.body.style.paddingTop = "200px";
});

test("a click opens a tooltip within the page, and closes any other one", async () => {
  const destroy = vi.fn();
  const first = tooltip({ el: button("One"), content: "<b>First</b>", destroy });
  const again = tooltip({ el: document.querySelector("button")!, content: "Twice" });
  tooltip({ el: button("Two"), content: () => "Second", options: { position: "top", autoClose: true } });
  expect(first.el()).toBeUndefined();
  await page.getByText("One").click();
  await expect.poll(shown).toEqual(["First"]);
  const [box, origin] = [".lighttooltip", "button"].map((part) =>
    document.querySelector(part)!.getBoundingClientRect(),
  );
  expect(box.top).toBeGreaterThanOrEqual(origin.bottom);
  expect(box.left).toBeGreaterThanOrEqual(0);
  await page.getByText("Two").click();
  await expect.poll(shown).toEqual(["Second"]);
  expect(destroy).toHaveBeenCalledOnce();
  await new Promise((done) => setTimeout(done)); // the listener for outside clicks is added later
  document.body.click();
  expect(shown()).toEqual([]);
  await page.getByText("One").click();
  await expect.poll(shown).toEqual(["First"]);
  again.close();
  expect(shown()).toEqual(["First"]);
  await userEvent.keyboard("{Escape}");
  expect(shown()).toEqual([]);
});

test.each(["75%", "150%"])("the tooltip is placed beside its element at a zoom of %s", (zoom) => {
  document.documentElement.style.zoom = zoom;
  document.body.style.height = "300vh";
  scrollTo(0, 50);
  const origin = button("One");
  origin.style.marginLeft = "80px";
  const { instance } = tooltip({ el: origin, content: "Description" });
  instance.open();
  const [box, { left, width, bottom }] = [document.querySelector(".lighttooltip")!, origin].map((element) =>
    element.getBoundingClientRect(),
  );
  instance.close();
  document.documentElement.style.zoom = "";
  document.body.style.height = "";
  expect(box.top - bottom).toBeCloseTo(8, 0);
  expect(box.left).toBeCloseTo(left + (width - box.width) / 2, 0);
});

test("a tooltip that opened on hover stays open while the mouse is over it", async () => {
  tooltip({ el: button("Hover here"), content: "Description", event: "mouseenter" });
  await page.getByText("Hover here").hover();
  await expect.poll(shown).toEqual(["Description"]);
  await page.getByText("Description").hover();
  await new Promise((done) => setTimeout(done, 500));
  expect(shown()).toEqual(["Description"]);
  await userEvent.unhover(page.getByText("Description"));
  await expect.poll(shown).toEqual([]);
});

test("another element's click can open a tooltip, and the next click closes it", async () => {
  const { instance } = tooltip({ el: button("Place"), content: "Description", options: { autoClose: true } });
  button("Opener").addEventListener("click", instance.open);
  await page.getByText("Opener").click();
  await new Promise((done) => setTimeout(done));
  expect(shown()).toEqual(["Description"]);
  document.body.click();
  expect(shown()).toEqual([]);
});
