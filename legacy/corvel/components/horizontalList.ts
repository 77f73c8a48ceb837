/** A horizontal list of components, with arrows for scrolling. */
import { rifticker } from "../../lib/index";
import { icon } from "../../toolkit/dialog";
import { _scrollTop } from "../../toolkit/index";
import { elementFrom, markup } from "../../toolkit/markup";
import { elementsOf, forCaller, type Elements } from "../../toolkit/selection";

export interface ListSettings {
  caption?: string;
  horizontal?: boolean;
  /** The element around the list and the part that scrolls. Both are set here. */
  hcnt?: Elements;
  window?: Elements;
}

const SHOW_DELAY_MS = 300;
const SCROLL_MS = 100;
/** How far an arrow scrolls, as a part of the visible width. */
const SCROLL_STEP = 0.9;

/** Calls `open` in the next frame, with the element for the component. */
export function buildHorizontalList(
  name: string,
  el: Elements,
  settings: ListSettings,
  open: (container: Elements) => void,
): void {
  settings.horizontal = true;
  rifticker.add(() => {
    const wrapper = elementFrom(
      markup`<div class="${name}Wrapper"><div class="${name}caption">${settings.caption}<button type="button" class="controlhor controlleft" dir="left" aria-label="←">${icon("fas fa-chevron-left")}</button><button type="button" class="controlhor controlright" aria-label="→">${icon("fas fa-chevron-right")}</button></div><div class="showmorebywrapper"><div class="showmoreby"></div></div></div>`,
    );
    const row = wrapper.querySelector<HTMLElement>(".showmorebywrapper")!;
    for (const arrow of wrapper.querySelectorAll(".controlhor"))
      arrow.addEventListener("click", () => {
        const step = row.clientWidth * SCROLL_STEP;
        const left = row.scrollLeft + (arrow.getAttribute("dir") === "left" ? -step : step);
        _scrollTop(left, row, SCROLL_MS, "Left");
      });
    elementsOf(el)[0].replaceChildren(wrapper);
    settings.hcnt = forCaller(wrapper);
    settings.window = forCaller(row);
    open(forCaller(row.firstElementChild!));
  });
}

/** The site's styles hide the list until it has items. */
export function showHorizontalList({ hcnt }: ListSettings): void {
  if (hcnt) setTimeout(() => elementsOf(hcnt)[0].classList.add("hasitems"), SHOW_DELAY_MS);
}
