/** A tooltip beside an element. It opens on a click, or while the mouse is over the element. */
import { elementFrom, markup, Markup } from "./markup";
import { elementsOf, forCaller, listen, type Elements } from "./selection";

type Side = "top" | "bottom" | "left" | "right";

interface TooltipSettings {
  theme?: string;
  position?: Side;
  height?: number;
  maxWidth?: number;
  /** The event that opens it, instead of `event`. */
  trigger?: string;
  delay?: number;
  /** Closes it on a click elsewhere. */
  autoClose?: boolean;
}

interface TooltipOptions {
  el: Elements;
  /** HTML, or a function that creates it at each opening. */
  content?: string | (() => string);
  event?: string;
  options?: TooltipSettings;
  clbk?(tooltip: { el: Elements }): void;
  destroy?(): void;
}

/** The class of elements that have a tooltip. */
const TOOLTIP_CLASS = "tooltipstered";
const HOVER = "mouseenter";
const DELAY_MS = 100;
/** The delay for opening, and for moving the mouse from the element to the tooltip. */
const HOVER_DELAY_MS = 400;
const GAP = 8;

/** Closes the open tooltip. Only one can be open. */
let closeOpen: (() => void) | undefined;

/**
 * Positions the tooltip beside the element, or on the opposite side if there is no space, but always within the window. Where
 * the browser supports CSS zoom, measured sizes include it while style values don't, so they are converted.
 */
function setPosition(tooltip: HTMLElement, origin: HTMLElement, side: Side): void {
  const { left, right, top, bottom, width, height } = origin.getBoundingClientRect();
  const { clientWidth, clientHeight, currentCSSZoom: scale = 1 } = document.documentElement;
  const [offsetWidth, offsetHeight] = [tooltip.offsetWidth * scale, tooltip.offsetHeight * scale];
  const isHorizontal = side === "left" || side === "right";
  const findPosition = (before: number, after: number, size: number, available: number, isFirst: boolean) => {
    const candidates = [before - size - GAP, after + GAP];
    const [preferred, opposite] = isFirst ? candidates : candidates.toReversed();
    const fits = (start: number) => start >= 0 && start + size <= available;
    return fits(preferred) || !fits(opposite) ? preferred : opposite;
  };
  const x = isHorizontal
    ? findPosition(left, right, offsetWidth, clientWidth, side === "left")
    : left + (width - offsetWidth) / 2;
  const y = isHorizontal
    ? top + (height - offsetHeight) / 2
    : findPosition(top, bottom, offsetHeight, clientHeight, side === "top");
  const keepVisible = (start: number, size: number, available: number) =>
    Math.max(0, Math.min(start, available - size));
  tooltip.style.left = `${(keepVisible(x, offsetWidth, clientWidth) + scrollX) / scale}px`;
  tooltip.style.top = `${(keepVisible(y, offsetHeight, clientHeight) + scrollY) / scale}px`;
}

/** Older pages call this with `new`. */
export function tooltip({ el, content = "", event = "click", options = {}, clbk, destroy }: TooltipOptions) {
  const { theme = "lighttooltip", position = "bottom", height = 420, maxWidth = 600, autoClose } = options;
  const trigger = event === HOVER ? event : (options.trigger ?? event);
  const delay = event === HOVER ? HOVER_DELAY_MS : (options.delay ?? DELAY_MS);
  const [origin] = elementsOf(el);
  let openTooltip: HTMLElement | undefined;
  let listeners = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function close(): void {
    clearTimeout(timer);
    if (!openTooltip) return;
    openTooltip.remove();
    openTooltip = undefined;
    closeOpen = undefined;
    listeners.abort();
    destroy?.();
  }
  function open(): void {
    clearTimeout(timer);
    if (openTooltip || !origin.isConnected) return;
    closeOpen?.();
    closeOpen = close;
    const html = new Markup(typeof content === "string" ? content : content());
    const element = elementFrom(
      markup`<div class="tooltip ${theme}" style="position: absolute; max-width: ${maxWidth}px; max-height: ${height}px; overflow: auto">${html}</div>`,
    );
    openTooltip = element;
    document.body.append(element);
    setPosition(element, origin, position);
    listeners = new AbortController();
    const { signal } = listeners;
    document.addEventListener("keydown", ({ key }) => key === "Escape" && close(), { signal });
    if (event !== "click") origin.addEventListener("click", close, { signal });
    if (event === HOVER)
      for (const part of [origin, element]) {
        part.addEventListener("mouseleave", () => schedule(close, HOVER_DELAY_MS), { signal });
        part.addEventListener(HOVER, () => clearTimeout(timer), { signal });
      }
    const isOutside = ({ target }: Event) => ![origin, element].some((part) => part.contains(target as Node));
    const closeOnOutsideClick = () =>
      document.addEventListener("click", (click) => isOutside(click) && close(), { signal });
    if (autoClose) setTimeout(closeOnOutsideClick); // after the click that opened the tooltip
    clbk?.({ el: forCaller(element) });
  }
  function schedule(run: () => void, time: number): void {
    clearTimeout(timer);
    timer = setTimeout(run, time);
  }

  const instance = { open, close };
  if (origin && !origin.classList.contains(TOOLTIP_CLASS)) {
    origin.classList.add(TOOLTIP_CLASS);
    listen(origin, trigger, () => openTooltip || schedule(open, delay));
    if (event === HOVER) origin.addEventListener("mouseleave", () => openTooltip || clearTimeout(timer));
  }
  return { instance, close, el: () => openTooltip && forCaller(openTooltip) };
}
