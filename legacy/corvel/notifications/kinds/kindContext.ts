/** The definition of a kind of notifications, and functions that several kinds share. */
import type { Author, Templates } from "../templates";
import type { Toast } from "../toasts";
import type { Platform } from "../../platform";
import type { AppNotification } from "../../sdk/social/notifications";
import { elementsOf } from "../../../toolkit/selection";

type ToastHandler = (notification: AppNotification, toast: Toast, close: () => void) => void;

export interface Kind {
  /** Loads the data that the other functions need. Without a call of `done` the notification is dropped. */
  loadMore?(notification: AppNotification, done: (loaded?: unknown) => void): void;
  /** Listeners for all notifications of this kind, by name. */
  clbks?: Record<string, ((notification: AppNotification, loaded: unknown) => void) | null | undefined>;
  /** The sounds while the page has the focus, and while it has none. */
  audio?: { focus?: string; unfocus?: string; if?(notification: AppNotification, loaded: unknown): boolean };
  /** Switches off toasts for a `RefID`, or for all. */
  refs?: Record<string, unknown>;
  /** Returns the HTML of the toast, or an empty text for no toast. */
  fastMessage?(notification: AppNotification, loaded: unknown): string;
  /** Adds the click listeners of the toast. */
  fastMessageEvents?: ToastHandler;
  /** Plays an effect when the toast appears. */
  fastMessageEventsFst?: ToastHandler;
  /** A short summary, for older pages. */
  notificationData?(
    notification: AppNotification,
    user?: { address: { value: string | null } },
  ): { caption: string; text: string; topic?: string } | undefined;
  electronSettings?: { size: "small" | "medium" };
  /** The text that blinks in the page's title. */
  header?(notification: AppNotification): string;
}

/** Plays the usual sound while the page has no focus. `when` can prevent that. */
export const soundIf = (when?: (notification: AppNotification) => boolean): Kind["audio"] => ({
  unfocus: "water_droplet",
  if: when,
});

const warn = (error: unknown) => console.warn("[corvel] notification:", error);

/** For data that a notification can do without. */
export const catchAndLog = (promise: Promise<unknown>): Promise<unknown> => promise.catch(warn);

/** If `work` fails, the notification is shown without its data. If `work` returns false, the notification is dropped. */
export const loadWith =
  (work: (notification: AppNotification) => Promise<boolean | void>): Kind["loadMore"] =>
  (notification, done) => {
    void work(notification)
      .catch(warn)
      .then((result) => result !== false && done(notification))
      .catch(warn);
  };

export function onClick(toast: Toast, selector: string, act: () => void): void {
  for (const element of elementsOf(toast.el)[0].querySelectorAll(selector))
    element.addEventListener("click", (event) => {
      event.preventDefault();
      event.stopPropagation();
      act();
    });
}

/** Functions that the kinds of notifications share. */
export class KindContext {
  readonly platform: Platform;
  readonly templates: Templates;

  constructor(platform: Platform, templates: Templates) {
    this.platform = platform;
    this.templates = templates;
  }

  e = (key: string, value?: unknown): string => this.platform.app.localization.e(key, value);

  isOn = (setting: string): boolean => Boolean(this.platform.sdk.usersettings.meta[setting]?.value ?? true);

  isBlocked = (address?: string): boolean =>
    Boolean(address && this.platform.app.hsdk.userInfo.getmyoriginal()?.relation(address, "blocking"));

  loadAuthor = async (address = "", forceReload = false): Promise<Author> => {
    const { userInfo } = this.platform.app.hsdk;
    await catchAndLog(userInfo.load(address, !forceReload, forceReload));
    return userInfo.getShortForm(address);
  };

  openPost = (id: string, close: () => void, reply?: object): void => {
    const { nav } = this.platform.app;
    nav.api.load({
      open: true,
      href: `post?s=${id}`,
      inWnd: true,
      history: true,
      essenseData: { share: id, ...(reply && { reply }) },
      clbk: (_data, component) => {
        nav.wnds ??= {};
        nav.wnds.post = component;
        close();
      },
    });
  };

  play = (effect: "donatehearts" | "paidsubscription"): void => {
    const { app, effects } = this.platform;
    effects.templates[effect](app.el?.html, () => {});
  };
}
