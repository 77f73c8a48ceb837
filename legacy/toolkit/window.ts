/** The older client's windows. They are animated by the page's styles. */
import type { Host } from "../corvel/host";
import { isMobile, isTablet } from "../lib/device";
import { isios, makeid, nextElCircle, rifticker, superXSS } from "../lib/index";
import { icon } from "./dialog";
import { createRemover } from "./focus";
import { elementFrom, markup, Markup } from "./markup";
import { elementsOf, forCaller, type Elements } from "./selection";
import { SwipeParallaxNew } from "./swipe";

type Handler = (element: Elements, window: ModalWindow) => void;
type Action = "close" | "hide" | "show" | "expand";

interface ButtonRecord {
  /** A translation key or a text. Ignored if there is `html`. */
  text?: string;
  html?: string;
  class?: string;
  fn?: Handler;
  action?: Action;
  el?: Elements;
}

export interface WindowOptions {
  app: Host;
  /** Without content, no window is shown. */
  content?: string;
  el?: Elements;
  /** Allows scrolling the page behind the window. */
  nooverflow?: boolean;
  /** Shows a small window at the edge of the page. */
  pip?: boolean;
  type?: string;
  leftbg?: string;
  header?: string;
  buttons?: Record<string, ButtonRecord>;
  noButtons?: boolean;
  noCloseButton?: boolean;
  allowHide?: boolean;
  class?: string;
  /** Adds a class for the page's styles. */
  showbetter?: boolean;
  /** Calls `clbk` before the animation on phones. */
  fastClbk?: boolean;
  /** The part that closes the window when it is swiped down, or up with `reversePrlx`. */
  parallaxselector?: string;
  reversePrlx?: boolean;
  /** Keeps the window open if the user clicks beside it. */
  noCloseBack?: boolean;
  /** A selector for elements whose scroll position is kept by `redraw`. */
  scrollers?: string;
  preloader?: boolean;
  clbk?(window: ModalWindow, element: Elements): void;
  postRender?(element: Elements, window: ModalWindow, done: () => void): void;
  success?(element: Elements, window: ModalWindow, isRedrawn: true): void;
  closecross?: Handler;
  close?: Handler;
  onclose?(): void;
  expand?(): void;
}

const ANIMATION_DELAY_MS = 20;
const ANIMATION_MS = 220;
const READY_DELAY_MS = 30;
const CONTENT_DELAY_MS = 100;
const EXPAND_DELAY_MS = 200;
const CLOSING_SWIPE = { trueshold: 20, distance: 100 };

const POSITION_KEY = "pipposition";
const POSITIONS = ["default", "bottom"];

const page = globalThis as { preloader?(isShown: boolean): void };
const wait = (run: () => void, time: number) => void setTimeout(run, time);
const control = (names: string, picture: string, name?: string) =>
  markup`<button type="button" class="${names}" ${name && markup`aria-label="${name}"`}>${icon(`fas fa-${picture}`)}</button>`;

class ModalWindow {
  el?: Elements;
  readonly independent: boolean;
  /** Set by the page, like `minimizeOnBgClick`. */
  essenseDestroy?: (key?: unknown) => void;
  minimizeOnBgClick?: boolean;
  readonly #options: WindowOptions;
  readonly #buttons: Record<string, ButtonRecord>;
  readonly #locksPage: boolean;
  #element?: HTMLElement;
  #swipe?: SwipeParallaxNew;
  #remove?: () => void;
  #isClosing = false;

  constructor(options: WindowOptions) {
    const { app, pip, nooverflow, preloader, content, buttons, noCloseButton } = options;
    this.#options = options;
    this.independent = Boolean(pip);
    this.#locksPage = !pip && !nooverflow;
    const closing: ButtonRecord = { action: "close", text: "close", class: "close" };
    this.#buttons = { ...buttons, ...(!noCloseButton && !buttons?.close && { close: closing }) };
    if (preloader) page.preloader?.(true);
    app.chatposition?.(false);
    if (!content) return;
    if (preloader) page.preloader?.(false);
    this.#element = this.#draw();
    this.el = forCaller(this.#element);
    this.#open(this.#element);
  }

  find = (selector: string): Elements | undefined => this.#element && forCaller(this.#all(selector));

  /** `isCross` is set if the user closes the window. `key` is passed to `essenseDestroy`. */
  close = (isCross?: unknown, key?: unknown): void => {
    if (this.#isClosing) return;
    this.#isClosing = true;
    const { closecross, close, onclose, app } = this.#options;
    const element = this.#element;
    if (isCross) closecross?.(this.el!, this);
    close?.(this.el!, this);
    rifticker.add(() => {
      this.#swipe?.clear();
      this.#swipe?.destroy();
      element?.classList.add("asette");
      element?.classList.remove("sette");
    });
    if (this.#locksPage) app.actions?.onScroll();
    const remove = () => {
      this.essenseDestroy?.(key);
      rifticker.add(() => {
        this.#remove?.();
        this.#element = undefined;
        this.el = undefined;
        for (const button of Object.values(this.#buttons)) delete button.el;
      });
    };
    if (isMobile() && this.#hasMobileLayout()) wait(remove, ANIMATION_MS);
    else remove();
    onclose?.();
  };

  hide = (): void => this.#setHidden(true);
  show = (): void => this.#setHidden(false);

  redraw = (): void => {
    const { content = "", scrollers, success } = this.#options;
    const [contentElement] = this.#all(".wndcontent");
    if (!contentElement) return;
    const findScrollers = () => (scrollers ? this.#all(scrollers) : []);
    const positions = findScrollers().map(({ scrollTop, scrollLeft }) => ({ scrollTop, scrollLeft }));
    contentElement.innerHTML = content;
    for (const [i, element] of findScrollers().entries()) Object.assign(element, positions[i]);
    success?.(this.el!, this, true);
  };

  buttonState = (name: string, state: unknown): void => {
    const isOn = typeof state === "function" ? state() : state;
    for (const button of elementsOf(this.#buttons[name]?.el)) button.classList.toggle("disabled", !isOn);
  };

  unhidenormalized = (): void => {
    if (this.#options.app.mobileview && this.#hasMobileLayout()) this.#showContent();
  };

  readonly #all = (selector: string) => [...(this.#element?.querySelectorAll<HTMLElement>(selector) ?? [])];
  readonly #hasMobileLayout = () => Boolean(this.#element?.classList.contains("normalizedmobile"));

  #showContent(): void {
    for (const { style } of this.#all(".wndcontent > *")) style.opacity = "1";
  }

  #setHidden(isHidden: boolean): void {
    if (!this.#element) return;
    this.#element.classList.toggle("hiddenState", isHidden);
    for (const row of this.#all(".wndinner > .buttons")) row.classList.toggle("hidden", isHidden);
    for (const { classList } of this.#all(".wndcontent > *")) classList.toggle("rolledUp", isHidden);
    const { actions } = this.#options.app;
    if (!this.#locksPage) return;
    if (isHidden) actions?.onScroll();
    else actions?.offScroll(this.el);
  }

  #draw(): HTMLElement {
    const { app, pip, type, leftbg, header, content, noButtons, allowHide } = this.#options;
    /** Allows harmless HTML, since texts may contain tags or names chosen by other users. */
    const toSafeMarkup = (text = "") => new Markup(superXSS(app.localization.e(text) || text));
    const buttons = Object.entries(this.#buttons).map(
      ([key, { html, text, class: names }]) =>
        markup`<button type="button" class="button ${names}" bi="${key}">${html ? new Markup(html) : toSafeMarkup(text)}</button>`,
    );
    const parts = [
      markup`<div class="wndback" id="w${makeid().split("-")[0]}"></div>`,
      pip
        ? [control("_expand roundclosebutton", "expand"), control("_changeplace roundclosebutton", "arrow-down")]
        : "",
      allowHide
        ? markup`<div class="changeStateButtons">${control("hideButton changeButton roundclosebutton", "minus")}${control("closeButton changeButton roundclosebutton", "times", app.localization.e("close"))}${control("changeButton expandButton", "expand-arrows-alt")}</div>`
        : markup`${control("_close roundclosebutton tvfocusedzoom", "times", app.localization.e("close"))}<div class="closeline"></div>`,
      markup`<div class="wndinner ${type}">${[
        leftbg ? markup`<div class="leftbg"><div>${new Markup(leftbg)}</div></div>` : "",
        header ? markup`<div class="wndheader">${toSafeMarkup(header)}</div>` : "",
        markup`<div class="wndcontent customscroll content">${new Markup(content)}</div>`,
        noButtons ? "" : markup`<div class="buttons windowmainbuttons">${buttons}</div>`,
      ]}</div>`,
    ];
    const element = elementFrom(markup`<div class="wnd" role="dialog" tabindex="-1">${parts}</div>`);
    element.classList.toggle("noheader", !header);
    element.classList.toggle("pipmini", Boolean(pip));
    if (pip) element.setAttribute("position", localStorage.getItem(POSITION_KEY) || POSITIONS[0]);
    return element;
  }

  #open(element: HTMLElement): void {
    const { el, app, class: names, showbetter, fastClbk } = this.#options;
    const [container = document.body] = elementsOf(el ?? app.el?.windows);
    if (this.#locksPage) app.actions?.offScroll(this.el);
    this.#remove = createRemover(element);
    rifticker.add(() => {
      if (this.#isClosing) return;
      container.insertBefore(element, container.querySelector(":scope > .wnd.hiddenState"));
      this.#bindControls();
      element.classList.add("asette", ...(names?.split(" ").filter(Boolean) ?? []));
      element.classList.toggle("showbetter", Boolean(showbetter));
      const isDelayed = this.#hasMobileLayout() && !fastClbk;
      if (!isDelayed) this.#ready(element);
      const afterDelay = (run: () => void, time: number) =>
        wait(() => rifticker.add(() => this.#element && !this.#isClosing && run()), time);
      afterDelay(() => element.classList.add("sette"), ANIMATION_DELAY_MS);
      afterDelay(() => element.classList.remove("asette"), ANIMATION_MS);
      if (isDelayed) afterDelay(() => this.#ready(element), ANIMATION_MS + READY_DELAY_MS);
      if (this.#hasMobileLayout())
        afterDelay(() => this.#showContent(), ANIMATION_MS + READY_DELAY_MS + CONTENT_DELAY_MS);
    });
  }

  #on(selector: string, run: () => void, once = false): void {
    for (const element of this.#all(`:scope > ${selector}`)) element.addEventListener("click", run, { once });
  }

  #bindControls(): void {
    const expand = () => {
      this.close();
      const { expand: onExpanded } = this.#options;
      if (onExpanded) wait(onExpanded, EXPAND_DELAY_MS);
    };
    this.#on("._close", () => this.close(true));
    this.#on("._expand", expand);
    this.#on("._changeplace", () => {
      const position = nextElCircle(POSITIONS, this.#element!.getAttribute("position")!);
      localStorage.setItem(POSITION_KEY, position);
      this.#element!.setAttribute("position", position);
    });
    const actions: Record<Action, (...values: unknown[]) => void> = {
      close: this.close,
      hide: this.hide,
      show: this.show,
      expand,
    };
    for (const element of this.#all(".wndinner > .buttons > .button")) {
      const button = this.#buttons[element.getAttribute("bi")!];
      button.el = forCaller(element);
      const run = button.fn ?? (button.action && actions[button.action]) ?? this.close;
      element.addEventListener("click", () => run(this.el!, this));
    }
  }

  #ready(element: HTMLElement): void {
    const { noCloseBack, allowHide, postRender, clbk } = this.#options;
    const leave = () => (allowHide && this.minimizeOnBgClick ? this.hide() : this.close(true));
    if (!noCloseBack) this.#on(".wndback", leave, true);
    this.#on("* > .hideButton", this.hide);
    this.#on("* > .closeButton", () => this.close(true));
    this.#on("* > .expandButton", this.show);
    if (isTablet() && this.#hasMobileLayout() && !element.classList.contains("fromtop")) this.#closeBySwipe();
    const done = () => clbk?.(this, this.el!);
    if (postRender) postRender(this.el!, this, done);
    else done();
    // a small window must not take the focus, and a callback may have focused a field
    if (!this.independent && !element.contains(document.activeElement)) element.focus({ preventScroll: true });
  }

  /** Only while the content is scrolled to its top. Otherwise a swipe scrolls it. */
  #closeBySwipe(): void {
    const { parallaxselector, reversePrlx } = this.#options;
    const [inner] = this.#all(":scope > .wndinner");
    const [content] = this.#all(".wndcontent");
    const isAtTop = (area?: Element | null) => !area || area.scrollTop <= (isios() ? 1 : 0);
    const direction = {
      ...CLOSING_SWIPE,
      positionclbk() {},
      constraints: ({ target }: TouchEvent) =>
        isAtTop(content) && isAtTop((target as Element).closest(".customscroll, #windowsContainer")),
      clbk: () => this.close(true),
    };
    this.#swipe = new SwipeParallaxNew({
      el: (parallaxselector && this.#all(parallaxselector)[0]) || inner,
      transformel: inner,
      directions: { [reversePrlx ? "up" : "down"]: direction },
    }).init();
  }
}

/** Older pages call this with `new`. */
export function wnd(options: WindowOptions): ModalWindow {
  return new ModalWindow(options);
}
