/** Scrolls the older client's pages and their parts. */
import { isios } from "../lib/index";
import { elementsOf, type Elements } from "./selection";

type Direction = "Top" | "Left";

const DEFAULT_MS = 200;

const page = globalThis as { cordova?: unknown };

/** The position of an element within the whole page. */
export function offsetOf(element: Element, direction: Direction = "Top"): number {
  const { left, top } = element.getBoundingClientRect();
  return direction === "Top" ? top + scrollY : left + scrollX;
}
const sizeOf = (element: HTMLElement, direction: Direction): number =>
  direction === "Top" ? element.offsetHeight : element.offsetWidth;

/** The position of an element within a scrolled element. Page coordinates depend on the zoom, scroll positions don't. */
function positionIn(scroller: HTMLElement | undefined, element: Element, direction: Direction = "Top"): number {
  const offset = offsetOf(element, direction);
  if (!scroller) return offset;
  return scroller[`scroll${direction}`] + (offset - offsetOf(scroller, direction)) / (scroller.currentCSSZoom || 1);
}

/** Undefined for the window and for the page's main element, which scrolls with it. */
export const scrollerOf = (element?: Elements | null): HTMLElement | undefined =>
  elementsOf(element).find((found) => (found as unknown) !== window && found.id !== "application");

/** Scrolls within `time` milliseconds, or at once for 0 or null. */
export function _scrollTop(
  value: number,
  element?: Elements | null,
  time: number | null = DEFAULT_MS,
  direction: Direction = "Top",
): void {
  const scroller = scrollerOf(element) ?? document.scrollingElement!;
  const property = `scroll${direction}` as const;
  if (!time) return void (scroller[property] = value);
  const [from, began] = [scroller[property], performance.now()];
  const step = (now: number) => {
    const progress = Math.min(1, Math.max(0, now - began) / time);
    scroller[property] = from + (value - from) * (0.5 - Math.cos(progress * Math.PI) / 2);
    if (progress < 1) requestAnimationFrame(step);
  };
  requestAnimationFrame(step);
}

/** Scrolls the target to the middle. */
export function _scrollTo(
  this: unknown,
  target: Elements = this as Elements,
  element?: Elements | null,
  time?: number | null,
  extra = 0,
  direction: Direction = "Top",
): void {
  const [targetElement] = elementsOf(target);
  if (!targetElement) return;
  const scroller = scrollerOf(element);
  const visible = direction === "Top" ? innerHeight : (scroller ?? document.documentElement).clientWidth;
  const isLower = direction === "Top" && page.cordova && !isios(); // the keyboard may cover the lower half on phones
  const middle = (sizeOf(targetElement, direction) - visible) / 2 + (isLower ? visible / 4 : 0);
  _scrollTop(positionIn(scroller, targetElement, direction) + middle + extra, element, time, direction);
}

/** Within a scrolled element, `distance` counts twice. Callers rely on that. */
function scrollPast(target: Elements, distance: number, element?: Elements | null, time?: number | null): void {
  const [targetElement] = elementsOf(target);
  if (!targetElement) return;
  const scroller = scrollerOf(element);
  _scrollTop(positionIn(scroller, targetElement) + (scroller ? 2 : 1) * distance, element, time);
}

export const _scrollToTop = (target: Elements, element?: Elements | null, time?: number | null, offset = 0): void =>
  scrollPast(target, offset, element, time);

export const _scrollToBottom = (target: Elements, element?: Elements | null, time?: number | null, offset = 0): void =>
  scrollPast(target, offset + (elementsOf(target)[0]?.offsetHeight ?? 0), element, time);
