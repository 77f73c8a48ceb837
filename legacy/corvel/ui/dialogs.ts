/** Opens screens of the application for other scripts. */
import { escapeHtml } from "../../article/clean";
import { menuDialog } from "../../toolkit/index";
import type { Opened, PageRequest } from "../host";
import type { Platform } from "../platform";
import { readText } from "../localStorage";

type OnComponent = (component: Opened) => void;

const EXPAND_DELAY_MS = 100;
/**
 * Maps the stored feed name to an address. Names that aren't listed here become a parameter in
 * `goback`: "best" leads to `index?r=best`.
 */
const FEEDS: Record<string, string> = {
  "": "index",
  index: "index",
  video: "index?video=1",
  read: "index?read=1",
  audio: "index?audio=1",
};

export function createDialogs(platform: Platform) {
  const { app } = platform;
  // `more` is spread last, so a caller can add fields such as `clbk` or `key` and can also replace
  // the defaults.
  const openWindow = (id: string, essenseData: object, more?: Partial<PageRequest>): void =>
    app.nav.api.load({ open: true, id, inWnd: true, essenseData, ...more });
  const openPage = (href: string, essenseData: object, clbk?: PageRequest["clbk"]): void =>
    app.nav.api.load({ open: true, href, inWnd: true, history: true, essenseData, clbk });

  /** Goes to the previous page, or to the feed that the user chose last. */
  function goback(otherwise?: string): void {
    // The target is the entry at index 1, and it is used only when the chain has at least three
    // entries. With a shorter chain, `otherwise` comes first and the stored feed second.
    const chain = app.nav.backManager?.chain ?? [];
    const feed = readText("lentakey") ?? "";
    // `Object.hasOwn` ignores inherited names, so a stored text such as "constructor" isn't
    // mistaken for a listed feed.
    const lastFeed = Object.hasOwn(FEEDS, feed) ? FEEDS[feed] : `index?r=${feed}`;
    const href = chain.length > 2 ? chain[1].href : otherwise || lastFeed;
    app.nav.api.go({ open: true, history: true, href });
  }

  // When both objects have a field of the same name, the one in `settings` wins. The promise stays
  // pending until the window calls `success` or `fail`.
  const requestPermission = (parameters: object, settings?: object): Promise<unknown> =>
    new Promise((success, reject) => {
      const fail = (state: unknown) => reject(state === "closed" ? "cancel" : state);
      openWindow("requestpermission", { ...parameters, ...settings, success, fail });
    });

  const edituserinfo = (reason: string, onComponent?: OnComponent): Promise<unknown> =>
    new Promise((success, reject) => {
      const clbk: PageRequest["clbk"] = (_data, component) => component && onComponent?.(component);
      openWindow("test", { reason, success, fail: () => reject("close") }, { clbk });
    });

  /** Continues the video in a small window beside the page. */
  function pipvideo(txid: string, clbk?: unknown, from?: { startTime?: number } | null): void {
    const startTime = from?.startTime ?? 0;
    const href = `post?s=${txid}`;
    const video = { share: txid, video: true, autoplay: true };
    // The full page continues at the time that the small window passes as `startTime`, or at 0 if
    // it passes none. `from` matters only for where the small window itself starts.
    const expand = (end?: { startTime?: number } | null) =>
      void setTimeout(() => openPage(href, { ...video, startTime: end?.startTime ?? 0 }), EXPAND_DELAY_MS);
    app.actions?.playingvideo?.(null);
    app.actions?.pipwindow?.({ href, clbk, expand, essenseData: { ...video, pip: true, startTime } });
  }

  function changeloc(done?: () => void): void {
    const { localization } = app;
    // Takes the name while the menu is built and returns the action that the menu calls later with
    // its own `close`. Choosing the current language, or a name without a key, sets nothing, but
    // still closes the menu and runs `done`.
    const choose = (name: string) => (close: () => void) => {
      const key = localization.findByName?.(name)?.key;
      if (key && key !== localization.key) localization.set?.(key);
      close();
      done?.();
    };
    const languages = Object.values(localization.available ?? {});
    // Only the displayed text is escaped. The lookup gets the name as it is, because an escaped
    // one might not match.
    menuDialog({ items: languages.map(({ name }) => ({ text: escapeHtml(name), action: choose(name) })) });
  }

  function images(
    addresses: string | string[],
    first?: string | null,
    clbk?: PageRequest["clbk"],
    more?: object,
  ): boolean {
    // A missing, null or empty `first` falls back to the first address. If that is empty too, the
    // method returns false and no page opens.
    const initialValue = first || [addresses].flat()[0];
    if (!initialValue) return false;
    const pictures = [addresses].flat().map((src) => ({ src }));
    openPage("imagegallery", { initialValue, idName: "src", images: pictures, gid: "uiimages", ...more }, clbk);
    return true;
  }

  return {
    goback,
    support: (template: string, parameters?: object): void => openWindow("support", { template, parameters }),
    requestPermission,
    /** There is no screen that asks whether to send a payment again. */
    sendTransactionAgainQuestion: (): Promise<never> => Promise.reject("todo"),
    edituserinfo,
    mobilesearch: (options: object): void =>
      openWindow("mobilesearch", options, {
        // The opened component is kept on the shared platform object, and each opening replaces
        // the previous value.
        clbk: (_data, component) => void (platform.uimobilesearch = component),
      }),
    uploadImage: (options: object): void =>
      app.nav.api.load({
        open: true,
        id: "camerapreview",
        el: app.el?.camera,
        essenseData: options,
        clbk: (_data, component) => void (platform.uicamerapreview = component),
      }),
    pipvideo,
    popup(key: string, always?: boolean, data?: unknown): void {
      // Any non-empty text stored under `popup_` and the key keeps the popup closed, unless
      // `always` is set.
      if (always || !readText(`popup_${key}`)) openWindow("popup", { key, always, data }, { key });
    },
    changeloc,
    images,
    carousel(): never {
      throw "use new carousel()";
    },
  };
}
