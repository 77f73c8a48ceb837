/** A row of pictures that is swiped through, with a mark for each of them. */
import { rifticker } from "../lib/index";
import { elementFrom, markup } from "./markup";
import { elementsOf, type Elements } from "./selection";

const SETTLED_MS = 50;

/** Older pages make it with `new`. */
export class carousel {
  #ending = new AbortController();

  constructor(el: Elements, itemSelector: string, containerSelector: string) {
    const [element] = elementsOf(el);
    const container = element.querySelector<HTMLElement>(containerSelector)!;
    const items = [...element.querySelectorAll<HTMLElement>(itemSelector)];
    const marks = elementFrom(
      markup`<div class="carousel_markers">${items.map((_item, i) => markup`<button type="button" index="${i}" aria-label="${i + 1}" class="${i === 0 && "active"}"><div></div></button>`)}</div>`,
    );
    const { signal } = this.#ending;
    /** From the first item: styles needn't make the container the origin of their places. */
    const placeOf = ({ offsetLeft }: HTMLElement) => offsetLeft - items[0].offsetLeft;
    let timer: ReturnType<typeof setTimeout> | undefined;

    function follow(): void {
      timer = undefined;
      const current = items.findIndex((item) => Math.abs(placeOf(item) - container.scrollLeft) < 1);
      if (current >= 0)
        rifticker.add(() => [...marks.children].forEach((mark, i) => mark.classList.toggle("active", i === current)));
    }
    rifticker.add(() => {
      container.classList.add("carousel");
      for (const item of items) item.classList.add("carousel_item");
      element.append(marks);
    });
    for (const [i, mark] of [...marks.children].entries())
      mark.addEventListener("click", () => rifticker.add(() => (container.scrollLeft = placeOf(items[i]))), {
        signal,
      });
    container.addEventListener("scroll", () => (timer ??= setTimeout(follow, SETTLED_MS)), { signal });
  }

  destroy = (): void => this.#ending.abort();
}
