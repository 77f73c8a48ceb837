import { rifticker } from "./ticker";

const HIDE_DELAY_MS = 500;
const FADE_MS = 300;

/** The timer for hiding the bar. A new progress cancels it. */
let hiding: ReturnType<typeof setTimeout> | undefined;

/** Older pages call this. It has no effect. */
export function topPreloader(_percent?: number): void {}

/** Shows the progress in the page's element `_topPreloader`, if there is one. At 0 and 100 percent it is hidden. */
export function topPreloader2(percent: number, text?: string): void {
  const element = globalThis.document?.getElementById("_topPreloader");
  if (!element) return;
  const child = (tag: string) =>
    element.querySelector<HTMLElement>(`:scope > ${tag}`) ?? element.appendChild(document.createElement(tag));
  const bar = child("div");
  if (text) child("span").textContent = text;
  clearTimeout(hiding);
  element.hidden = false;
  rifticker.add(() => {
    element.classList.remove("complete");
    element.setAttribute("percent", `${percent}`);
    bar.style.width = `${percent}%`;
  });
  if (percent > 0 && percent < 100) return;
  rifticker.add(() => {
    element.classList.add("complete");
    element.setAttribute("percent", "0");
    hiding = setTimeout(() => {
      element.animate({ opacity: 0 }, FADE_MS);
      hiding = setTimeout(() => {
        element.hidden = true;
        element.replaceChildren();
      }, FADE_MS);
    }, HIDE_DELAY_MS);
  });
}
