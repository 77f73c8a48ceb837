/** Small functions of the toolkit, and the code that runs at the start of a page. */
import { beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { Circles, copyText, LoadingBar, randVal, swipedetect } from "./index";
import * as toolkit from "./index";
import { startPage } from "./page";

beforeEach(() => document.body.replaceChildren());
const render = (html: string) => {
  document.body.innerHTML = html;
  return document.body.firstElementChild as HTMLElement;
};

test("content is copied to each target, and existing elements move to the last one", () => {
  render(`<i id="moved"></i><p></p><p></p>`);
  const targets = document.querySelectorAll("p");
  toolkit.append(targets, "text");
  toolkit.prepend(targets, document.querySelectorAll("#moved"));
  toolkit.before(targets[0], "<hr>");
  const moved = `<p><i id="moved"></i>text</p>`;
  expect(document.body.innerHTML).toBe(`<hr>${moved}${moved}`);
  const fresh = toolkit.replaceWith(targets[0], "<b>new</b>");
  expect(fresh).toBe(document.querySelector("b"));
  toolkit.html(targets[1], "a<script>isHarmed = true</script>");
  expect("isHarmed" in globalThis).toBe(false);
  toolkit.ecaretPosition(targets[1], 0, 1);
  expect(getSelection()!.anchorOffset).toBe(1);
});

test("a text is copied without changing the page", async () => {
  const copied = vi.fn();
  document.addEventListener("copy", () => copied(getSelection()!.toString()), { once: true });
  const element = render(`<button text=" from the attribute ">text</button>`);
  element.onclick = () => copyText(element);
  await page.getByText("text").click(); // browsers allow copying only after a click
  expect(copied).toHaveBeenCalledExactlyOnceWith("from the attribute");
  expect(document.body.children).toHaveLength(1);
});

test("links for search engines can be decoded", () => {
  const link = "https://a.example/post?s=1&v=2";
  expect(toolkit.encodeSeoLinks(link)).toBe("https://a.example/post;ques;s;equal;1&v;equal;2");
  expect(toolkit.decodeSeoLinks(toolkit.encodeSeoLinks(link))).toBe(link);
});

test.each([
  [150, 100, 300, "right"],
  [-150, 0, 300, "left"],
  [10, -160, 300, "up"],
  [200, 200, 100, "none"],
  [200, 0, 301, "none"],
])('a touch that moves %i, %i px in %i ms has the direction "%s"', (x, y, time, direction) => {
  vi.useFakeTimers();
  const done = vi.fn();
  const element = render("<p></p>");
  swipedetect(element, done);
  const touch = (type: string, pageX: number, pageY: number) =>
    element.dispatchEvent(
      new TouchEvent(type, { changedTouches: [new Touch({ identifier: 1, target: element, pageX, pageY })] }),
    );
  touch("touchstart", 300, 300);
  vi.advanceTimersByTime(time);
  touch("touchend", 300 + x, 300 + y);
  expect(done).toHaveBeenCalledExactlyOnceWith(direction, x, y, time);
  vi.useRealTimers();
});

test('the splash screen disappears at the end of a rotation, and a dragged file causes "dragout" events', async () => {
  vi.useFakeTimers();
  const screen = render(`<div id="splashScreen"><i class="icon zoom-in"></i></div>`);
  startPage();
  await vi.advanceTimersByTimeAsync(600);
  expect(screen.innerHTML).toBe(`<i class="icon rotate"></i>`);
  (globalThis as any).hideSplashScreen();
  await vi.advanceTimersByTimeAsync(800);
  expect(screen.className).toBe("");
  await vi.advanceTimersByTimeAsync(200);
  expect(screen.className).toBe("fade-out");
  await vi.advanceTimersByTimeAsync(1000);
  expect(screen.isConnected).toBe(false);
  vi.useRealTimers();

  render(`<div class="zone"><p></p><b></b></div><i></i>`);
  const left: string[] = [];
  const elements = [".zone", "p", "i"].map((name) => document.querySelector(name)!);
  for (const element of elements) element.addEventListener("dragout", () => left.push(element.localName));
  const drag = (type: string, name: string) =>
    document.querySelector(name)!.dispatchEvent(new DragEvent(type, { bubbles: true }));
  for (const name of ["p", "b", "i", "p"]) drag("dragover", name);
  expect(left).toEqual(["p", "div", "i"]);
  elements[0].addEventListener("drop", (event) => event.stopPropagation());
  drag("drop", "p");
  expect(left).toEqual(["p", "div", "i", "p", "div"]);
});

test("a click pauses a loading bar", () => {
  const [changed, warned] = [vi.fn(), vi.fn()];
  const bar = new LoadingBar(render("<p></p>"), { barColor: "red" });
  bar.listenStateChange(changed);
  bar.listenErrors(({ text }) => warned(text));
  bar.elem.click();
  expect(changed).toHaveBeenCalledExactlyOnceWith({ stopped: true, value: undefined });
  bar.setValue(150);
  expect(warned.mock.calls.flat()).toEqual([
    "Tried to set value when state is stopped",
    "Tried to set value bigger than 100%",
  ]);
  expect(bar.elem.style.cssText).toBe("--barColor: red; --percent: 100;");
  expect(bar.elem.dataset.loading).toBe("false");
});

test("circles stay within their limits", () => {
  const target = render("<div></div>");
  new Circles({ target, fillMode: "ring", quantity: 9, radius: { min: 5, max: 10 } });
  const sizes = [...target.children].map((circle) => parseInt((circle as HTMLElement).style.width, 10));
  expect(sizes).toHaveLength(9);
  expect(sizes.every((size) => size > 0 && size < 10)).toBe(true);
  expect([randVal(0, 1), Math.abs(randVal(0.5, 0.5))]).toEqual([0, 0.5]);
});
