/** Toasts: short messages at the edge of the page. They don't close while the page has no focus. */
import { isios, makeid } from "../../lib/index";
import { isTablet } from "../../lib/device";
import { bgImagesCl, SwipeParallaxNew } from "../../toolkit/index";
import { elementFrom, Markup, markup } from "../../toolkit/markup";
import { elementsOf, forCaller, type Elements } from "../../toolkit/selection";
import type { Platform } from "../platform";

export interface Toast {
  id: string;
  el: Elements;
  html: string;
  /** Called when the toast closes after its time, or by its close button. */
  destroyclbk?(): void;
  timeout?: ReturnType<typeof setTimeout>;
  /** Whether the user has clicked on it. */
  expanded?: boolean;
}

const CLOSE_DELAY_MS = 5000;
/** After a click on any toast. */
const READING_DELAY_MS = 15_000;
const FADE_MS = 200;
/** Older ones are removed. They are still in the list of notifications. */
const MAX_TOASTS = 20;
const MAX_VISIBLE = { desktop: 4, mobile: 2 };
const GAP = 5;
const BAR_HEIGHT = 50;

const page = globalThis as { cordova?: unknown };
const elementOf = ({ el }: Toast): HTMLElement => elementsOf(el)[0];

export class Toasts {
  protected readonly platform: Platform;
  /** Oldest first. */
  fastMessages: Toast[] = [];
  /** The element for the bar that closes all toasts. */
  hideallnotificationsel: HTMLElement | null = null;
  #isLayoutScheduled = false;

  constructor(platform: Platform) {
    this.platform = platform;
  }

  /** Shows a toast. */
  fastMessage = (html: string, destroyclbk?: () => void, { click }: { click?(): void } = {}): Toast => {
    const id = makeid(true);
    const content = new Markup(html);
    const text = markup`<div class="fastMessage" elementsid="notificationmessage" id="${id}"><div class="fmCnt">${content}</div><div class="close"><i class="fa fa-times" aria-hidden="true"></i></div></div>`;
    const element = elementFrom(text);
    const toast: Toast = { id, el: forCaller(element), html: String(text), destroyclbk };
    document.body.append(element);
    this.fastMessages.push(toast);
    if (this.fastMessages.length > MAX_TOASTS) this.#remove(this.fastMessages[0]);
    void bgImagesCl(element);

    this.platform.app.nav.api.links(null, toast.el, () => this.#remove(toast));
    element.addEventListener("pointerenter", () => this.#cancelClosing(toast));
    element.addEventListener("pointerleave", () => this.#scheduleClosing(toast));
    element.addEventListener("click", () => {
      if (click) {
        click();
        this.#remove(toast);
      } else if (toast.expanded) return;
      toast.expanded = true;
      this.#scheduleLayout();
      for (const other of this.fastMessages) this.#scheduleClosing(other, READING_DELAY_MS);
    });
    element.querySelector(":scope > .close")!.addEventListener("click", (event) => {
      event.stopPropagation();
      this.#remove(toast, true);
    });
    if (isTablet()) this.#closeBySwipe(toast);
    this.#scheduleClosing(toast);
    this.#scheduleLayout();
    return toast;
  };

  /** Swiping a toast away keeps the others open, since the user is reading them. */
  #closeBySwipe(toast: Toast): void {
    const clbk = () => {
      this.#remove(toast);
      this.fastMessages.forEach(this.#cancelClosing);
    };
    new SwipeParallaxNew({ el: toast.el, directions: { left: { trueshold: 15, distance: 60, clbk } } }).init();
  }

  protected closeToast = (toast: Toast): void => this.#remove(toast);

  destroyMessages = (): void => {
    for (const toast of this.fastMessages) this.#remove(toast); // `#remove` creates a new list
  };

  /** Called when the page gets the focus again. */
  resumeToasts = (): void => {
    for (const toast of this.fastMessages) this.#scheduleClosing(toast);
  };

  #cancelClosing = (toast: Toast): void => {
    clearTimeout(toast.timeout);
    elementOf(toast).classList.remove("willhidden");
  };

  #scheduleClosing(toast: Toast, ms = CLOSE_DELAY_MS): void {
    this.#cancelClosing(toast);
    const element = elementOf(toast);
    if (element.classList.contains("hidden") || !element.isConnected) return;
    toast.timeout = setTimeout(() => {
      if (!this.platform.focus) return;
      element.classList.add("willhidden");
      toast.timeout = setTimeout(() => this.#remove(toast, true), FADE_MS);
    }, ms);
  }

  #remove(toast: Toast, callsBack = false): void {
    clearTimeout(toast.timeout);
    if (!this.fastMessages.includes(toast)) return;
    this.fastMessages = this.fastMessages.filter((other) => other !== toast);
    elementOf(toast).remove();
    if (callsBack) toast.destroyclbk?.();
    this.#scheduleLayout();
  }

  /** Combines all changes within a frame. */
  #scheduleLayout(): void {
    if (this.#isLayoutScheduled) return;
    this.#isLayoutScheduled = true;
    requestAnimationFrame(() => {
      this.#isLayoutScheduled = false;
      this.#layOut();
    });
  }

  #layOut(): void {
    const { mobileview } = this.platform.app;
    const maxVisible = mobileview ? MAX_VISIBLE.mobile : MAX_VISIBLE.desktop;
    const count = this.fastMessages.length;
    this.#showBar(count > 1);
    this.fastMessages.forEach((toast, i) => {
      const { classList } = elementOf(toast);
      classList.toggle("smallsize", count >= maxVisible && !toast.expanded);
      const [wasHidden, isHidden] = [classList.contains("hidden"), i < count - maxVisible];
      classList.toggle("hidden", isHidden);
      if (isHidden) this.#cancelClosing(toast);
      else if (wasHidden) this.#scheduleClosing(toast);
    });
    const visible = this.fastMessages.slice(-maxVisible).map(elementOf);
    const heights = visible.map(({ offsetHeight }) => offsetHeight);
    let offset = (mobileview ? this.#topMargin() : 0) + (count > 1 ? BAR_HEIGHT : 0);
    visible.forEach(({ style }, i) => {
      offset += GAP;
      style[mobileview ? "top" : "bottom"] = `${offset}px`;
      offset += heights[i];
    });
  }

  #topMargin(): number {
    const { margintop = 0 } = this.platform.app;
    if (!page.cordova || !isios()) return margintop;
    const inset = getComputedStyle(document.documentElement).getPropertyValue("--app-margin-top-i");
    return Math.max(parseFloat(inset) || 0, margintop);
  }

  #showBar(isShown: boolean): void {
    const bar = this.hideallnotificationsel;
    if (!bar || isShown === bar.childElementCount > 0) return;
    if (!isShown) return bar.replaceChildren();
    const button = elementFrom(
      markup`<div class="hidenf">${this.platform.app.localization.e("hideallnotifications")}</div>`,
    );
    button.addEventListener("click", this.destroyMessages);
    bar.replaceChildren(button);
  }
}
