import { beforeEach, expect, test, vi } from "vitest";
import { cdp, page } from "vitest/browser";
import { SwipeParallaxNew } from "./swipe";

const clbk = vi.fn();
let element: HTMLElement;
beforeEach(async () => {
  await page.viewport(400, 500); // fits without scaling
  clbk.mockClear();
  element = Object.assign(document.createElement("div"), { textContent: "Swipe me" });
  element.style.height = "400px";
  document.body.replaceChildren(element);
});

async function swipe(...path: [x: number, y: number][]): Promise<void> {
  for (const [i, [x, y]] of path.entries())
    await cdp().send("Input.dispatchTouchEvent", { type: i ? "touchMove" : "touchStart", touchPoints: [{ x, y }] });
}
const lift = () => cdp().send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });

test("the element follows the finger, returns, and the callback runs after a long swipe", async () => {
  const swiping = new SwipeParallaxNew({ el: [element], directions: { left: { trueshold: 30, distance: 60, clbk } } });
  swiping.init();
  await swipe([250, 100], [220, 100], [200, 100]);
  expect(element.style.transform).toBe("translate3d(-50px, 0px, 0px)");
  await lift();
  expect(element.style.transform).toBe("");
  expect(clbk).not.toHaveBeenCalled();

  await swipe([250, 100], [220, 100], [180, 100]);
  await lift();
  expect(clbk).toHaveBeenCalledOnce();

  await swipe([100, 100], [150, 100], [250, 100]); // scrolls the page
  expect(element.style.transform).toBe("");
  await lift();
  swiping.destroy();
  await swipe([250, 100], [220, 100], [150, 100]);
  await lift();
  expect(clbk).toHaveBeenCalledOnce();
});

test("a swipe that isn't allowed at its start moves nothing", async () => {
  const swiping = new SwipeParallaxNew({
    el: element,
    directions: { left: { clbk, constraints: () => false } },
  }).init();
  await swipe([250, 100], [220, 100], [150, 100]);
  expect(element.style.transform).toBe("");
  await lift();
  swiping.destroy();
  expect(clbk).not.toHaveBeenCalled();
});
