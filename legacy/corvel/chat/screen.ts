/** Switches between the application and its chat, which covers the page on phones. */
import { parameters, rifticker } from "../../lib/index";
import { linkScheme } from "../../lib/links";
import { elementsOf } from "../../toolkit/selection";
import type { Platform } from "../platform";
import type { MatrixChat } from "./index";

const SCROLL_DELAY_MS = 300;

const page = globalThis as { halvoradomain?: string };
const blurActiveElement = () => (document.activeElement as HTMLElement | null)?.blur?.();

export class ChatScreen {
  readonly #platform: Platform;
  readonly #chat: MatrixChat;

  constructor(platform: Platform, chat: MatrixChat) {
    this.#platform = platform;
    this.#chat = chat;
  }

  /**
   * Opening happens in two parts: the route and the windows are updated on each call, while the
   * steps after the class check run once per opening.
   */
  apptochat = (link?: string): void => {
    const { app } = this.#platform;
    const { core, el } = this.#chat;
    blurActiveElement();
    // This comes before the check for el, so the route changes even if the chat has no element
    // yet.
    if (link) core?.gotoRoute(link);
    if (!el) return;
    this.activeChange(true);
    // An open chat stops here. Otherwise the page parameter would be added again and the listeners
    // would be told twice about one opening.
    if (el.classList.contains("active")) return;
    el.classList.add("active");
    app.chatposition?.(true);
    if (app.mobileview) {
      // The timeout lets the current task finish, including the class change and the calls below,
      // before scrolling is taken over.
      setTimeout(() => {
        app.actions?.offScroll(el);
        app.actions?.optimize();
      });
      app.nav.addParameters({ pc: "1" });
    }
    core?.hideInParent(false);
    if (app.mobileview) core?.hideOptimization(false);
    this.#notifyListeners(true);
  };

  /** Returns false if the link opened something in front of the chat. */
  backtoapp = (link?: string): false | undefined => {
    const { app } = this.#platform;
    const { core, el } = this.#chat;
    if (app.mobileview) app.nav.removeParameters(["pc"], true);
    // If #open returns false, the chat keeps its "active" class and the listeners hear nothing,
    // because the link is shown in front of it.
    if (link && !this.#open(link)) return false;
    if (!el) return undefined;
    this.activeChange(false);
    if (!el.classList.contains("active")) return undefined;
    el.classList.remove("active");
    app.chatposition?.(false);
    if (app.mobileview) app.actions?.restore();
    blurActiveElement();
    core?.cancelshare?.();
    core?.hideInParent(Boolean(app.mobileview));
    if (app.mobileview) {
      core?.hideOptimization(true);
      setTimeout(() => app.actions?.onScroll(), SCROLL_DELAY_MS);
    }
    this.#notifyListeners(false);
    return undefined;
  };

  /** Moves windows of the application in front of the chat while it is open. */
  activeChange = (isActive: boolean): void => {
    const { el, mobile, mobileview } = this.#platform.app;
    // The windows are looked up inside the callback, so the ones that exist when it runs are
    // changed.
    rifticker.add(() => {
      const windows = elementsOf(el?.windows).flatMap((box) => [...box.querySelectorAll<HTMLElement>(".wnd")]);
      for (const { classList, style } of windows) {
        const isSmallVideo = classList.contains("pipmini");
        // An empty string removes the inline value, so the stylesheet applies again after the chat
        // closes.
        if (isSmallVideo && !mobileview) style.right = isActive ? "360px" : "";
        if (!isSmallVideo && !classList.contains("appwindow")) style.zIndex = isActive ? "999" : "";
      }
    });
    if (isActive) mobile?.reload?.destroyparallax();
    else mobile?.reload?.initdestroyparallaxAuto();
    mobile?.unsleep?.(isActive);
  };

  /** Opens a link from the chat. Returns false if the application handles it without another page. */
  #open(link: string): boolean {
    const { app, ui } = this.#platform;
    const sites = [app.options.url, page.halvoradomain].filter(Boolean).map((host) => `https://${host}/`);
    let href = [...sites, `${linkScheme()}://`].reduce((path, prefix) => path.replace(prefix, ""), link);
    // For example, "index?s=abc" is loaded as "post?s=abc", but "index?v=1&s=abc" keeps its page.
    // An ext parameter counts only if the post rule doesn't apply.
    if (href.startsWith("index")) {
      const { ext } = parameters(href, true) as { ext?: string };
      // "s", "i" and "p" belong to the page of a post, "v" to the feed of videos
      if (!href.includes("v=") && /[sip]=/.test(href)) href = href.replace("index", "post");
      else if (ext) {
        app.nav.addParameters({ ext }, true);
        ui.externalFromCurrentUrl();
        return false;
      }
    }
    app.nav.api.load({ open: true, href, history: true, handler: true });
    return true;
  }

  #notifyListeners(isShown: boolean): void {
    // The optional call skips entries that hold no function.
    for (const listener of Object.values(this.#chat.clbks.SHOWING)) listener?.(isShown);
  }
}
