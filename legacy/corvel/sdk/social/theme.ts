/** The page's colour theme. */
import { syncStorage } from "#entities/platform/syncStorage";
import type { Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, readText } from "../../localStorage";

const KEY = "usertheme";
/** Meta tags with which browsers and phones colour their own bars. */
const COLOR_TAGS = ["theme-color", "msapplication-navbutton-color", "apple-mobile-web-app-status-bar-style"];

export interface ThemeRecord {
  name: string;
  class: string;
  color: string;
  media: string;
  /** The value of the root element's "theme" attribute. */
  rootid: string;
}

const light = "(prefers-color-scheme: light)";
const dark = "(prefers-color-scheme: dark)";

export class Theme {
  readonly #platform: Platform;
  readonly default = "white";
  current?: string;
  /** The computed styles of the root element. */
  currentStyles: Partial<CSSStyleDeclaration> = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  get all(): Record<string, ThemeRecord> {
    const { e } = this.#platform.app.localization;
    return {
      white: { name: e("e13266"), class: "stwhite", color: "#ffffff", media: light, rootid: "" },
      black: { name: e("e13267"), class: "stblack", color: "#1e2235", media: dark, rootid: "black" },
      gray: { name: e("gray"), class: "stgray", color: "#1e1d1a", media: dark, rootid: "gray" },
    };
  }

  load = (done?: Done): void => {
    this.current = this.default;
    this.#read();
    done?.(null);
    syncStorage.on("change", KEY, this.#read);
  };

  #read = (): void => {
    this.current = readText(KEY) || this.current;
    this.set();
  };

  save = (): void => writeText(KEY, this.current);

  set = (name = this.current || this.default): void => {
    const { app } = this.#platform;
    if (Object.hasOwn(this.all, name)) this.#apply(name);
    app.mobile?.statusbar?.background?.();
  };

  #apply(name: string): void {
    const { app, matrixchat } = this.#platform;
    const theme = this.all[name];
    this.current = name;
    matrixchat.changeTheme();
    app.mobile?.keyboard?.style();
    this.save();
    app.modules?.menu?.module?.restart?.();
    document.documentElement.setAttribute("theme", theme.rootid);
    this.setstyles();
    const tags = document.querySelectorAll(COLOR_TAGS.map((name) => `meta[name="${name}"]`).join());
    for (const tag of tags) tag.setAttribute("content", theme.color);
    app.apps?.emit?.("theme", theme);
  }

  setstyles = (): void => void (this.currentStyles = getComputedStyle(document.documentElement));
  getstyle = (property: string): string =>
    (this.currentStyles as Partial<CSSStyleDeclaration>).getPropertyValue?.(property) ?? "";
}
