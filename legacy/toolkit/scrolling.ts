/** Scrolls the older client's pages and their parts. */
import { isios } from "../lib/index";
import { elementsOf, type Elements } from "./selection";

type Direction = "Top" | "Left";

const USUAL_MS = 200;

const page = globalThis as { cordova?: unknown };

/** The place of an element in the whole page. */
export function offsetOf(element: Element, direction: Direction = "Top"): number {
  const { left, top } = element.getBoundingClientRect();
  return direction === "Top" ? top + scrollY : left + scrollX;
}
const sizeOf = (element: HTMLElement, direction: Direction): number =>
  direction === "Top" ? element.offsetHeight : element.offsetWidth;

/** Where an element stands in what scrolls. Places in the page grow with its scale, those in a part of it don't. */
function placeIn(scroller: HTMLElement | undefined, element: Element, direction: Direction = "Top"): number {
  const place = offsetOf(element, direction);
  if (!scroller) return place;
  return scroller[`scroll${direction}`] + (place - offsetOf(scroller, direction)) / (scroller.currentCSSZoom || 1);
}

/** None for the whole page, with which its own block scrolls. */
export const scrollerOf = (element?: Elements | null): HTMLElement | undefined =>
  elementsOf(element).find((found) => (found as unknown) !== window && found.id !== "application");

/** Over so many milliseconds; at once for 0 or null. */
export function _scrollTop(
  value: number,
  element?: Elements | null,
  time: number | null = USUAL_MS,
  direction: Direction = "Top",
): void {
  const scroller = scrollerOf(element) ?? document.scrollingElement!;
  const property = `scroll${direction}` as const;
  if (!time) return void (scroller[property] = value);
  const [from, began] = [scroller[property], performance.now()];
  const step = (now: number) => {
    const done = Math.min(1, Math.max(0, now - began) / time);
    scroller[property] = from + (value - from) * (0.5 - Math.cos(done * Math.PI) / 2);
    if (done < 1) requestAnimationFrame(step);
  };
  requestAnimationFrame(step);
}

/** Brings the target to the middle. */
export function _scrollTo(
  this: unknown,
  target: Elements = this as Elements,
  element?: Elements | null,
  time?: number | null,
  extra = 0,
  direction: Direction = "Top",
): void {
  const [goal] = elementsOf(target);
  if (!goal) return;
  const scroller = scrollerOf(element);
  const visible = direction === "Top" ? innerHeight : (scroller ?? document.documentElement).clientWidth;
  const isLower = direction === "Top" && page.cordova && !isios(); // a phone's keyboard covers what lies below
  const middle = (sizeOf(goal, direction) - visible) / 2 + (isLower ? visible / 4 : 0);
  _scrollTop(placeIn(scroller, goal, direction) + middle + extra, element, time, direction);
}

/** In a part of the page `distance` counts twice, as callers know it. */
function scrollPast(target: Elements, distance: number, element?: Elements | null, time?: number | null): void {
  const [goal] = elementsOf(target);
  if (!goal) return;
  const scroller = scrollerOf(element);
  _scrollTop(placeIn(scroller, goal) + (scroller ? 2 : 1) * distance, element, time);
}

export const _scrollToTop = (target: Elements, element?: Elements | null, time?: number | null, offset = 0): void =>
  scrollPast(target, offset, element, time);

export const _scrollToBottom = (target: Elements, element?: Elements | null, time?: number | null, offset = 0): void =>
  scrollPast(target, offset + (elementsOf(target)[0]?.offsetHeight ?? 0), element, time);
