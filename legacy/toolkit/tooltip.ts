/** What is told beside an element, after a click on it or while the mouse is there. */
import { elementFrom, markup, Markup } from "./markup";
import { elementsOf, forCaller, listen, type Elements } from "./selection";

type Side = "top" | "bottom" | "left" | "right";

interface TooltipSettings {
  theme?: string;
  position?: Side;
  height?: number;
  maxWidth?: number;
  /** Opens it in place of `event`. */
  trigger?: string;
  delay?: number;
  /** A click elsewhere closes it. */
  autoClose?: boolean;
}

interface TooltipOptions {
  el: Elements;
  /** Markup, or what makes it each time it opens. */
  content?: string | (() => string);
  event?: string;
  options?: TooltipSettings;
  clbk?(tooltip: { el: Elements }): void;
  destroy?(): void;
}

/** Marks elements that have one. */
const MARK = "tooltipstered";
const HOVER = "mouseenter";
const DELAY_MS = 100;
/** For the way from the element to the tooltip, and before the mouse counts as resting. */
const HOVER_MS = 400;
const GAP = 8;

/** One is open at a time. */
let closeOpen: (() => void) | undefined;

/**
 * Beside the element, on the other side where there is no room, and never out of sight. Browsers that name the page's scale
 * tell places as they are seen, and take them as the page has them.
 */
function place(tooltip: HTMLElement, origin: HTMLElement, side: Side): void {
  const { left, right, top, bottom, width, height } = origin.getBoundingClientRect();
  const { clientWidth, clientHeight, currentCSSZoom: scale = 1 } = document.documentElement;
  const [offsetWidth, offsetHeight] = [tooltip.offsetWidth * scale, tooltip.offsetHeight * scale];
  const isAcross = side === "left" || side === "right";
  const beside = (before: number, after: number, size: number, room: number, isFirst: boolean) => {
    const places = [before - size - GAP, after + GAP];
    const [wanted, other] = isFirst ? places : places.toReversed();
    const fits = (start: number) => start >= 0 && start + size <= room;
    return fits(wanted) || !fits(other) ? wanted : other;
  };
  const x = isAcross
    ? beside(left, right, offsetWidth, clientWidth, side === "left")
    : left + (width - offsetWidth) / 2;
  const y = isAcross
    ? top + (height - offsetHeight) / 2
    : beside(top, bottom, offsetHeight, clientHeight, side === "top");
  const seen = (start: number, size: number, room: number) => Math.max(0, Math.min(start, room - size));
  tooltip.style.left = `${(seen(x, offsetWidth, clientWidth) + scrollX) / scale}px`;
  tooltip.style.top = `${(seen(y, offsetHeight, clientHeight) + scrollY) / scale}px`;
}

/** Older pages make it with `new`. */
export function tooltip({ el, content = "", event = "click", options = {}, clbk, destroy }: TooltipOptions) {
  const { theme = "lighttooltip", position = "bottom", height = 420, maxWidth = 600, autoClose } = options;
  const trigger = event === HOVER ? event : (options.trigger ?? event);
  const delay = event === HOVER ? HOVER_MS : (options.delay ?? DELAY_MS);
  const [origin] = elementsOf(el);
  let shown: HTMLElement | undefined;
  let ending = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function close(): void {
    clearTimeout(timer);
    if (!shown) return;
    shown.remove();
    shown = closeOpen = undefined;
    ending.abort();
    destroy?.();
  }
  function open(): void {
    clearTimeout(timer);
    if (shown || !origin.isConnected) return;
    closeOpen?.();
    closeOpen = close;
    const html = new Markup(typeof content === "string" ? content : content());
    const element = elementFrom(
      markup`<div class="tooltip ${theme}" style="position: absolute; max-width: ${maxWidth}px; max-height: ${height}px; overflow: auto">${html}</div>`,
    );
    shown = element;
    document.body.append(element);
    place(element, origin, position);
    ending = new AbortController();
    const { signal } = ending;
    document.addEventListener("keydown", ({ key }) => key === "Escape" && close(), { signal });
    if (event !== "click") origin.addEventListener("click", close, { signal });
    if (event === HOVER)
      for (const part of [origin, element]) {
        part.addEventListener("mouseleave", () => later(close, HOVER_MS), { signal });
        part.addEventListener(HOVER, () => clearTimeout(timer), { signal });
      }
    const isOutside = ({ target }: Event) => ![origin, element].some((part) => part.contains(target as Node));
    const follow = () => document.addEventListener("click", (click) => isOutside(click) && close(), { signal });
    if (autoClose) setTimeout(follow); // the click that has opened it may still be on its way
    clbk?.({ el: forCaller(element) });
  }
  function later(run: () => void, time: number): void {
    clearTimeout(timer);
    timer = setTimeout(run, time);
  }

  const instance = { open, close };
  if (origin && !origin.classList.contains(MARK)) {
    origin.classList.add(MARK);
    listen(origin, trigger, () => shown || later(open, delay));
    if (event === HOVER) origin.addEventListener("mouseleave", () => shown || clearTimeout(timer));
  }
  return { instance, close, el: () => shown && forCaller(shown) };
}
