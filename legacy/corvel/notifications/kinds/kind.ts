/** What a kind of notices does, and what several of them share. */
import type { Author, Templates } from "../templates";
import type { Toast } from "../toasts";
import type { Platform } from "../../platform";
import type { Notice } from "../../sdk/social/notifications";
import { elementsOf } from "../../../toolkit/selection";

type Wiring = (notice: Notice, toast: Toast, close: () => void) => void;

export interface Kind {
  /** Loads what the others need. A notice for which it doesn't call back goes no further. */
  loadMore?(notice: Notice, done: (loaded?: unknown) => void): void;
  /** Told of every notice, by name. */
  clbks?: Record<string, ((notice: Notice, loaded: unknown) => void) | null | undefined>;
  /** Names of sounds, for a page that is looked at and for one that isn't. */
  audio?: { focus?: string; unfocus?: string; if?(notice: Notice, loaded: unknown): boolean };
  /** By `RefID`, or "all": no toasts. */
  refs?: Record<string, unknown>;
  /** Markup; empty for no toast. */
  fastMessage?(notice: Notice, loaded: unknown): string;
  fastMessageEvents?: Wiring;
  fastMessageEventsFst?: Wiring;
  notificationData?(
    notice: Notice,
    user?: { address: { value: string | null } },
  ): { caption: string; text: string; topic?: string } | undefined;
  electronSettings?: { size: "small" | "medium" };
  /** For the page's title. */
  header?(notice: Notice): string;
}

/** Of a kind that has sounds. */
export const audio = (when?: (notice: Notice) => boolean): Kind["audio"] => ({ unfocus: "water_droplet", if: when });

const warn = (error: unknown) => console.warn("[corvel] notice:", error);

/** What can't be loaded is missing; the notice may do without it. */
export const tried = (loaded: Promise<unknown>): Promise<unknown> => loaded.catch(warn);

/** A notice whose work fails is done with all the same; one whose work gives false goes no further. */
export const loading =
  (work: (notice: Notice) => Promise<boolean | void>): Kind["loadMore"] =>
  (notice, done) => {
    void work(notice)
      .catch(warn)
      .then((goesOn) => goesOn !== false && done(notice))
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

/** What the kinds ask the page and the client SDK. */
export class KindHelp {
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

  loadAuthor = async (address = "", isChanged = false): Promise<Author> => {
    const { userInfo } = this.platform.app.hsdk;
    await tried(userInfo.load(address, !isChanged, isChanged));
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
        (nav.wnds ??= {}).post = component;
        close();
      },
    });
  };

  play = (effect: "donatehearts" | "paidsubscription"): void => {
    const { app, effects } = this.platform;
    effects.templates[effect](app.el?.html, () => {});
  };
}
