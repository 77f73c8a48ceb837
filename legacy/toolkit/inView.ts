/** Which elements can be seen. */
import { offsetOf } from "./scrolling";
import { elementsOf, forCaller, type Elements } from "./selection";

interface Options {
  /** Where they scroll; the window without it. */
  inel?: Elements;
  /** Knows how the window is scrolled. */
  app?: { lastScrollTop?: number; height?: number; width?: number };
  /** Measured from the page's beginning, or from that of the block around. */
  f?: "offset" | "position";
  /** What is so near counts as seen. */
  offset?: number;
  /** "partall" puts those first that can be seen wholly; "line" wants those that reach over the whole band. */
  mode?: "part" | "all" | "partall" | "line";
  /** The edges of the band. */
  offsetTop?: number;
  offsetBottom?: number;
  /** Measures nothing twice as long as the width is the same. */
  cache?: boolean;
}

interface Place {
  top: number;
  height: number;
}

/** By width and way of measuring. */
const places = new WeakMap<HTMLElement, Record<string, Place>>();

function placeOf(element: HTMLElement, measure: "offset" | "position", width: number, isCached?: boolean): Place {
  const known = places.get(element) ?? {};
  const key = `${width}_${measure}`;
  if (isCached && known[key]) return known[key];
  const top = measure === "offset" ? offsetOf(element) : element.offsetTop;
  known[key] = { top, height: element.offsetHeight };
  places.set(element, known);
  return known[key];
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
      const { top, height } = placeOf(element, f, width, cache);
      return { element, top, bottom: top + height };
    })
    .filter(({ top, bottom }) => tests[mode]?.(top, bottom));
  const isHidden = ({ top, bottom }: (typeof seen)[number]) => Number(!isWhole(top, bottom));
  if (mode === "partall") seen.sort((a, b) => isHidden(a) - isHidden(b));
  return forCaller(seen.map(({ element }) => element));
}
