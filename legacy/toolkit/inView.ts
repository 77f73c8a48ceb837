/** Finds out which elements are visible in the window or in a scrolled element. */
import { offsetOf } from "./scrolling";
import { elementsOf, forCaller, type Elements } from "./selection";

interface Options {
  /** The element that scrolls. Defaults to the window. */
  inel?: Elements;
  /** Provides the size and scroll position of the window. */
  app?: { lastScrollTop?: number; height?: number; width?: number };
  /** Whether positions are relative to the page or to the offset parent. */
  f?: "offset" | "position";
  /** Elements within this distance count as visible. */
  offset?: number;
  /** "partall" sorts fully visible elements first. "line" returns elements that cover the whole area between two offsets. */
  mode?: "part" | "all" | "partall" | "line";
  /** The offsets for "line". */
  offsetTop?: number;
  offsetBottom?: number;
  /** Caches the positions until the width changes. */
  cache?: boolean;
}

interface Position {
  top: number;
  height: number;
}

/** Cached positions by width and measurement. */
const positions = new WeakMap<HTMLElement, Record<string, Position>>();

function positionOf(element: HTMLElement, measure: "offset" | "position", width: number, isCached?: boolean): Position {
  const cached = positions.get(element) ?? {};
  const key = `${width}_${measure}`;
  if (isCached && cached[key]) return cached[key];
  const top = measure === "offset" ? offsetOf(element) : element.offsetTop;
  cached[key] = { top, height: element.offsetHeight };
  positions.set(element, cached);
  return cached[key];
}

export function inView(elements: Elements, options: Options = {}): Elements {
  const {
    inel,
    app = {},
    f = "offset",
    offset = 0,
    mode = "part",
    offsetTop = NaN,
    offsetBottom = NaN,
    cache,
  } = options;
  const [scroller] = elementsOf(inel);
  const start = scroller?.scrollTop ?? app.lastScrollTop ?? 0;
  const end = start + (scroller?.clientHeight ?? app.height ?? 0);
  const width = scroller?.clientWidth ?? app.width ?? 0;
  const [first, last] = [start - offset, end + offset];

  const isWhole = (top: number, bottom: number) => top >= first && bottom <= last;
  const isPart = (top: number, bottom: number) => (top >= first && top < last) || (bottom <= last && bottom > first);
  const isLine = (top: number, bottom: number) => top < start + offsetTop && bottom > end - offsetBottom;
  const tests = { part: isPart, all: isWhole, partall: isPart, line: isLine };
  const seen = elementsOf(elements)
    .map((element) => {
      const { top, height } = positionOf(element, f, width, cache);
      return { element, top, bottom: top + height };
    })
    .filter(({ top, bottom }) => tests[mode]?.(top, bottom));
  const isHidden = ({ top, bottom }: (typeof seen)[number]) => Number(!isWhole(top, bottom));
  if (mode === "partall") seen.sort((a, b) => isHidden(a) - isHidden(b));
  return forCaller(seen.map(({ element }) => element));
}
