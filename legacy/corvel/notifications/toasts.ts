/** Short messages at the edge of the page. They wait while the user is away. */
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
  /** Told when the toast closes by itself or by its cross. */
  destroyclbk?(): void;
  timeout?: ReturnType<typeof setTimeout>;
  /** The user has opened it. */
  expanded?: boolean;
}

const SHOWN_MS = 5000;
/** After the user has touched one. */
const READING_MS = 15_000;
const FADE_MS = 200;
/** The list of notices has the others. */
const MOST = 20;
const SHOWN = { desktop: 4, mobile: 2 };
const GAP = 5;
const BAR_HEIGHT = 50;

const page = globalThis as { cordova?: unknown };
const elementOf = ({ el }: Toast): HTMLElement => elementsOf(el)[0];

export class Toasts {
  protected readonly platform: Platform;
  /** The oldest first. */
  fastMessages: Toast[] = [];
  /** Where the bar that closes all of them appears. */
  hideallnotificationsel: HTMLElement | null = null;
  #isArranging = false;

  constructor(platform: Platform) {
    this.platform = platform;
  }

  fastMessage = (html: string, destroyclbk?: () => void, { click }: { click?(): void } = {}): Toast => {
    const id = makeid(true);
    const content = new Markup(html);
    const text = markup`<div class="fastMessage" elementsid="notificationmessage" id="${id}"><div class="fmCnt">${content}</div><div class="close"><i class="fa fa-times" aria-hidden="true"></i></div></div>`;
    const element = elementFrom(text);
    const toast: Toast = { id, el: forCaller(element), html: String(text), destroyclbk };
    document.body.append(element);
    this.fastMessages.push(toast);
    if (this.fastMessages.length > MOST) this.#remove(this.fastMessages[0]);
    void bgImagesCl(element);

    this.platform.app.nav.api.links(null, toast.el, () => this.#remove(toast));
    element.addEventListener("pointerenter", () => this.#keep(toast));
    element.addEventListener("pointerleave", () => this.#closeLater(toast));
    element.addEventListener("click", () => {
      if (click) {
        click();
        this.#remove(toast);
      } else if (toast.expanded) return;
      toast.expanded = true;
      this.#arrange();
      for (const shown of this.fastMessages) this.#closeLater(shown, READING_MS);
    });
    element.querySelector(":scope > .close")!.addEventListener("click", (event) => {
      event.stopPropagation();
      this.#remove(toast, true);
    });
    if (isTablet()) this.#closeBySwipe(toast);
    this.#closeLater(toast);
    this.#arrange();
    return toast;
  };

  /** Who sweeps one away wants to read the others. */
  #closeBySwipe(toast: Toast): void {
    const clbk = () => {
      this.#remove(toast);
      this.fastMessages.forEach(this.#keep);
    };
    new SwipeParallaxNew({ el: toast.el, directions: { left: { trueshold: 15, distance: 60, clbk } } }).init();
  }

  protected closeToast = (toast: Toast): void => this.#remove(toast);

  destroyMessages = (): void => {
    for (const toast of this.fastMessages) this.#remove(toast); // each time the list is another one
  };

  /** The user looks at the page again. */
  resumeToasts = (): void => {
    for (const toast of this.fastMessages) this.#closeLater(toast);
  };

  #keep = (toast: Toast): void => {
    clearTimeout(toast.timeout);
    elementOf(toast).classList.remove("willhidden");
  };

  #closeLater(toast: Toast, ms = SHOWN_MS): void {
    this.#keep(toast);
    const element = elementOf(toast);
    if (element.classList.contains("hidden") || !element.isConnected) return;
    const whilePresent = (after: number, next: () => void) =>
      (toast.timeout = setTimeout(() => this.platform.focus && next(), after));
    whilePresent(ms, () => {
      element.classList.add("willhidden");
      toast.timeout = setTimeout(() => this.#remove(toast, true), FADE_MS);
    });
  }

  #remove(toast: Toast, isTold = false): void {
    clearTimeout(toast.timeout);
    if (!this.fastMessages.includes(toast)) return;
    this.fastMessages = this.fastMessages.filter((other) => other !== toast);
    elementOf(toast).remove();
    if (isTold) toast.destroyclbk?.();
    this.#arrange();
  }

  /** Once for all that changes in a frame. */
  #arrange(): void {
    if (this.#isArranging) return;
    this.#isArranging = true;
    requestAnimationFrame(() => {
      this.#isArranging = false;
      this.#place();
    });
  }

  #place(): void {
    const { mobileview } = this.platform.app;
    const most = mobileview ? SHOWN.mobile : SHOWN.desktop;
    const count = this.fastMessages.length;
    this.#showBar(count > 1);
    this.fastMessages.forEach((toast, i) => {
      const { classList } = elementOf(toast);
      classList.toggle("smallsize", count >= most && !toast.expanded);
      const [wasHidden, isHidden] = [classList.contains("hidden"), i < count - most];
      classList.toggle("hidden", isHidden);
      if (isHidden) this.#keep(toast);
      else if (wasHidden) this.#closeLater(toast);
    });
    const shown = this.fastMessages.slice(-most).map(elementOf);
    const heights = shown.map(({ offsetHeight }) => offsetHeight);
    let place = (mobileview ? this.#topMargin() : 0) + (count > 1 ? BAR_HEIGHT : 0);
    shown.forEach(({ style }, i) => {
      place += GAP;
      style[mobileview ? "top" : "bottom"] = `${place}px`;
      place += heights[i];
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
