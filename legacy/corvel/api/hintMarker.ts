/** A pulsing marker that draws attention to an element, with an optional text. */
import { elementFrom, markup } from "../../toolkit/markup";
import { elementsOf, type Elements } from "../../toolkit/selection";

interface HintSettings {
  el: Elements;
  /** Puts the text on the left side. */
  left?: boolean;
  white?: boolean;
  text?: string;
  textHover?: string;
  /** Milliseconds until the marker disappears. */
  time?: number;
}

const SHOW_DELAY_MS = 200;
const FADE_MS = 300;

export function showHintMarker({ el, left, white, text, textHover, time }: HintSettings) {
  const [parent] = elementsOf(el);
  const dot = markup`<td class="plissingWrapperCell"><div class="pilsing"><div></div><div></div></div></td>`;
  const hover = textHover && markup`<div class="plissingTip hover">${textHover}</div>`;
  const tip =
    text || textHover
      ? markup`<td class="plissingTipCell"><div class="plissingTip all">${text}</div>${hover}</td>`
      : "";
  const marker = elementFrom(
    markup`<div class="plissingCnt ${left && "left"} ${white && "white"}"><div class="plissingWrapper"><table class="plissingWrapperTable"><tr>${left ? [tip, dot] : [dot, tip]}</tr></table></div></div>`,
  );
  const self = {
    init(): void {
      for (const oldMarker of parent.querySelectorAll(".plissingCnt")) oldMarker.remove();
      parent.append(marker);
      setTimeout(() => marker.classList.add("active"), SHOW_DELAY_MS);
      if (time) setTimeout(self.destroy, time);
    },
    destroy(): void {
      marker.classList.remove("active");
      setTimeout(() => marker.remove(), FADE_MS);
    },
  };
  self.init();
  return self;
}
