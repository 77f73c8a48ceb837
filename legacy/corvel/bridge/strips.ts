/** Components that lie beside each other in a row, with arrows to go along it. */
import { rifticker } from "../../lib/index";
import { icon } from "../../toolkit/dialog";
import { _scrollTop } from "../../toolkit/index";
import { elementFrom, markup } from "../../toolkit/markup";
import { elementsOf, forCaller, type Elements } from "../../toolkit/selection";

export interface StripSettings {
  caption?: string;
  horizontal?: boolean;
  /** Around the row; set here, like the part that scrolls. */
  hcnt?: Elements;
  window?: Elements;
}

const SHOWN_MS = 300;
const MOVE_MS = 100;
/** Of what is seen. */
const STEP = 0.9;

/** `open` gets the place for the component in the next frame. */
export function buildStrip(name: string, el: Elements, settings: StripSettings, open: (place: Elements) => void): void {
  settings.horizontal = true;
  rifticker.add(() => {
    const wrapper = elementFrom(
      markup`<div class="${name}Wrapper"><div class="${name}caption">${settings.caption}<button type="button" class="controlhor controlleft" dir="left" aria-label="←">${icon("fas fa-chevron-left")}</button><button type="button" class="controlhor controlright" aria-label="→">${icon("fas fa-chevron-right")}</button></div><div class="showmorebywrapper"><div class="showmoreby"></div></div></div>`,
    );
    const row = wrapper.querySelector<HTMLElement>(".showmorebywrapper")!;
    for (const arrow of wrapper.querySelectorAll(".controlhor"))
      arrow.addEventListener("click", () => {
        const step = row.clientWidth * STEP;
        const left = row.scrollLeft + (arrow.getAttribute("dir") === "left" ? -step : step);
        _scrollTop(left, row, MOVE_MS, "Left");
      });
    elementsOf(el)[0].replaceChildren(wrapper);
    settings.hcnt = forCaller(wrapper);
    settings.window = forCaller(row);
    open(forCaller(row.firstElementChild!));
  });
}

/** Its styles may hide a row that has nothing yet. */
export function showStrip({ hcnt }: StripSettings): void {
  if (hcnt) setTimeout(() => elementsOf(hcnt)[0].classList.add("hasitems"), SHOWN_MS);
}
