import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { Caption } from "./caption";
import { inView } from "./inView";
import { _scrollTo, _scrollToBottom, _scrollToTop, _scrollTop } from "./scrolling";

const blocks = () => [...document.querySelectorAll<HTMLElement>(".block")];
let list: HTMLElement;
beforeEach(() => {
  document.body.innerHTML = `
    <style>body { margin: 0 } .block { height: 200px } .cf_caption { position: fixed }</style>
    <div id="list" style="height: 300px; overflow: auto; overflow-anchor: none; position: relative">${`<div class="block"><h2 style="height: 20px; margin: 0">A</h2></div>`.repeat(50)}</div>
    <div style="height: 5000px"></div>`;
  list = document.querySelector("#list")!;
  scrollTo(0, 0);
});

test("scrolling to the top, middle or end of an element works in lists and for the page, with and without animation", async () => {
  const [target] = blocks().slice(5);
  const places = [
    () => _scrollToTop(target, list, 0, 10),
    () => _scrollToBottom(target, list, 0),
    () => _scrollTo(target, list, 0),
    () => _scrollTo(document.createElement("p"), list, 0, 900),
  ].map((act) => {
    list.scrollTop = 0;
    act();
    return list.scrollTop;
  });
  const middle = 1000 + (200 - innerHeight) / 2;
  expect(places.slice(0, 2)).toEqual([1020, 1400]);
  expect(places[2]).toBeCloseTo(middle, 0);
  _scrollTop(700);
  expect(scrollY).toBe(0);
  await expect.poll(() => scrollY).toBe(700);
});

test.each([0.75, 1.5])("scrolling reaches the same element if the page is zoomed by %f", (scale) => {
  const [target] = blocks().slice(5);
  document.documentElement.style.zoom = `${scale}`;
  onTestFinished(() => void (document.documentElement.style.zoom = ""));
  for (const before of [0, 3000]) {
    list.scrollTop = before;
    _scrollToTop(target, list, 0);
    expect(list.scrollTop).toBeCloseTo(1000, 0);
  }
});

test("inView finds visible elements, and caches positions until the width changes", () => {
  const indices = (options: object) => {
    const seen = inView(blocks(), { inel: list, f: "position", ...options }) as HTMLElement[];
    return seen.map((element) => blocks().indexOf(element));
  };
  list.scrollTop = 500; // shows 500 to 800
  expect(indices({})).toEqual([2, 3]);
  expect(indices({ mode: "all" })).toEqual([3]);
  expect(indices({ mode: "partall" })).toEqual([3, 2]);
  expect(indices({ mode: "line", offsetTop: 150, offsetBottom: 140 })).toEqual([3]);
  expect(indices({ mode: "line" })).toEqual([]);
  blocks()[0].style.height = "600px";
  expect(indices({ cache: true })).toEqual([2, 3]);
  const measured = vi.spyOn(HTMLElement.prototype, "offsetTop", "get");
  list.style.width = "200px";
  expect(indices({ cache: true })).toEqual([0, 1]);
  expect(measured).toHaveBeenCalledTimes(50);
  measured.mockRestore();
});

test("a caption is pinned while its container is visible, and a spacer keeps its place", async () => {
  const [block] = blocks().slice(1);
  const caption = block.querySelector<HTMLElement>("h2")!;
  const pinned = new Caption({ caption, _in: list }).init();
  const after = (scrollTop: number) => {
    list.scrollTop = scrollTop;
    pinned.action();
    return [caption.className, block.childElementCount];
  };
  expect([200, 201, 379, 381].map(after)).toEqual([
    ["", 1],
    ["cf_caption", 2],
    ["cf_caption", 2],
    ["", 1],
  ]);
  after(300);
  pinned.destroy();
  expect(block.childElementCount).toBe(1);
});
