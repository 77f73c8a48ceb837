/** A horizontal list of pictures for swiping, with a marker for each of them. */
import { rifticker } from "../lib/index";
import { elementFrom, markup } from "./markup";
import { elementsOf, type Elements } from "./selection";

const SCROLL_DELAY_MS = 50;

/** Older pages call this with `new`. */
export class carousel {
  #listeners = new AbortController();

  constructor(el: Elements, itemSelector: string, containerSelector: string) {
    const [element] = elementsOf(el);
    const container = element.querySelector<HTMLElement>(containerSelector)!;
    const items = [...element.querySelectorAll<HTMLElement>(itemSelector)];
    const markers = elementFrom(
      markup`<div class="carousel_markers">${items.map((_item, i) => markup`<button type="button" index="${i}" aria-label="${i + 1}" class="${i === 0 && "active"}"><div></div></button>`)}</div>`,
    );
    const { signal } = this.#listeners;
    /** Relative to the first item, since the container may not be the items' offset parent. */
    const offsetOf = ({ offsetLeft }: HTMLElement) => offsetLeft - items[0].offsetLeft;
    let timer: ReturnType<typeof setTimeout> | undefined;

    function updateMarkers(): void {
      timer = undefined;
      const current = items.findIndex((item) => Math.abs(offsetOf(item) - container.scrollLeft) < 1);
      if (current >= 0)
        rifticker.add(() =>
          [...markers.children].forEach((marker, i) => marker.classList.toggle("active", i === current)),
        );
    }
    rifticker.add(() => {
      container.classList.add("carousel");
      for (const item of items) item.classList.add("carousel_item");
      element.append(markers);
    });
    for (const [i, marker] of [...markers.children].entries())
      marker.addEventListener("click", () => rifticker.add(() => (container.scrollLeft = offsetOf(items[i]))), {
        signal,
      });
    container.addEventListener("scroll", () => (timer ??= setTimeout(updateMarkers, SCROLL_DELAY_MS)), { signal });
  }

  destroy = (): void => this.#listeners.abort();
}
