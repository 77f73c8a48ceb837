/** Keeps a caption at the edge of the window while its container is visible. */
import { makeid } from "../lib/index";
import { offsetOf, scrollerOf } from "./scrolling";
import { elementsOf, type Elements } from "./selection";

interface Options {
  caption: Elements;
  /** Defaults to the caption's parent. */
  container?: Elements;
  /** The element that scrolls. Defaults to the window. */
  _in?: Elements;
  pos?: "top" | "bottom";
  /** The distance from the edge, and how far the caption may stay beyond the end of its container. */
  offset?: [gap: number, extra: number];
  /** Leaves no spacer in the place of the caption. */
  removeSpacer?: boolean;
  spacerHeight?: number;
  zIndex?: string | number;
  /** Used instead of the caption's height. */
  iniHeight?: number;
  calculations?: Partial<Record<"top" | "bottom", (caption: Elements, offset: [number, number]) => number>>;
}

export class Caption {
  readonly addscroll: boolean;
  readonly #options: Options;
  readonly #caption: HTMLElement;
  readonly #id = makeid(true);
  #container!: HTMLElement;
  #scroller?: HTMLElement;
  #offset: [number, number];
  #isPinned = false;
  #spacer?: HTMLElement;

  constructor(options: Options) {
    this.#options = options;
    [this.#caption] = elementsOf(options.caption);
    this.#offset = options.offset ?? [0, 0];
    this.addscroll = Boolean(options._in);
    this.#scroller = scrollerOf(options._in);
  }

  init = (): this => {
    this.#container = elementsOf(this.#options.container)[0] ?? this.#caption.parentElement;
    this.#target().addEventListener("scroll", this.action);
    addEventListener("resize", this.#fit);
    return this;
  };

  destroy = (): void => {
    this.clear();
    this.#target().removeEventListener("scroll", this.action);
    removeEventListener("resize", this.#fit);
  };

  #target = (): EventTarget => this.#scroller ?? window;
  #fit = (): void => {
    if (this.#isPinned) this.#caption.style.width = `${this.#container.offsetWidth}px`;
  };

  setOffset = (offset: [number, number]): void => {
    this.#offset = offset;
    this.clear();
    this.action();
  };

  setIn = (scroller?: Elements): void => {
    this.#target().removeEventListener("scroll", this.action);
    this.#scroller = scrollerOf(scroller);
    this.#target().addEventListener("scroll", this.action);
    this.clear();
    this.action();
  };

  action = (): void => {
    if (!this.#container.getClientRects().length) return;
    const { pos = "top", iniHeight, calculations } = this.#options;
    const [gap, extra] = this.#offset;
    const start = this.#scroller?.scrollTop ?? scrollY;
    const end = start + (this.#scroller?.clientHeight ?? innerHeight);
    const containerTop = this.addscroll ? this.#container.offsetTop : offsetOf(this.#container);
    const height = this.#caption.offsetHeight;
    const usualTop = containerTop - gap;
    const usualBottom = usualTop + this.#container.offsetHeight + extra - (iniHeight ?? height);
    const bottom = calculations?.bottom?.(this.#options.caption, this.#offset) ?? usualBottom;
    const top = calculations?.top?.(this.#options.caption, this.#offset) ?? usualTop;
    const isInside = pos === "top" ? top < start && start < bottom : top < end && end < bottom + height;
    if (isInside && !this.#isPinned) this.#pin(pos, gap);
    else if (!isInside && this.#isPinned) this.clear();
  };

  #pin(pos: "top" | "bottom", gap: number): void {
    const { removeSpacer, spacerHeight, zIndex = "3" } = this.#options;
    const { offsetWidth, offsetHeight, classList, style } = this.#caption;
    const width = removeSpacer ? this.#container.offsetWidth : offsetWidth;
    this.#isPinned = true;
    if (!removeSpacer) {
      this.#spacer = Object.assign(document.createElement("div"), { className: `cf_spacer ${this.#id}` });
      Object.assign(this.#spacer.style, { height: `${spacerHeight ?? offsetHeight}px`, width: `${width}px` });
      this.#caption.before(this.#spacer);
    }
    classList.add("cf_caption");
    Object.assign(style, { [pos]: `${gap}px`, zIndex: String(zIndex), width: `${width}px` });
  }

  /** Returns the caption to its normal position. */
  clear = (): void => {
    this.#spacer?.remove();
    this.#spacer = undefined;
    this.#caption.classList.remove("cf_caption");
    Object.assign(this.#caption.style, { width: "auto", [this.#options.pos ?? "top"]: "0" });
    this.#isPinned = false;
  };
}
