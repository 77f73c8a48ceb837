/** Draws the eye to something, with a word about it. */
import { elementFrom, markup } from "../../toolkit/markup";
import { elementsOf, type Elements } from "../../toolkit/selection";

interface HintSettings {
  el: Elements;
  /** The text stands there. */
  left?: boolean;
  white?: boolean;
  text?: string;
  textHover?: string;
  /** Milliseconds until it goes by itself. */
  time?: number;
}

const SHOWN_MS = 200;
const LEAVING_MS = 300;

export function hintMarker({ el, left, white, text, textHover, time }: HintSettings) {
  const [place] = elementsOf(el);
  const ball = markup`<td class="plissingWrapperCell"><div class="pilsing"><div></div><div></div></div></td>`;
  const hover = textHover && markup`<div class="plissingTip hover">${textHover}</div>`;
  const tip =
    text || textHover
      ? markup`<td class="plissingTipCell"><div class="plissingTip all">${text}</div>${hover}</td>`
      : "";
  const marker = elementFrom(
    markup`<div class="plissingCnt ${left && "left"} ${white && "white"}"><div class="plissingWrapper"><table class="plissingWrapperTable"><tr>${left ? [tip, ball] : [ball, tip]}</tr></table></div></div>`,
  );
  const self = {
    init(): void {
      for (const former of place.querySelectorAll(".plissingCnt")) former.remove();
      place.append(marker);
      setTimeout(() => marker.classList.add("active"), SHOWN_MS);
      if (time) setTimeout(self.destroy, time);
    },
    destroy(): void {
      marker.classList.remove("active");
      setTimeout(() => marker.remove(), LEAVING_MS);
    },
  };
  self.init();
  return self;
}
