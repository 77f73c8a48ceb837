/** The user's settings, and the form for changing them. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { boolnum } from "../../../lib/index";
import { Parameter } from "../../../toolkit/index";
import type { Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { readText } from "../../localStorage";

type Catalogue = ReturnType<Platform["__getSettingsMeta"]>;

const KEY = "usersettings";
const page = globalThis as { cordova?: unknown };
const texts = (values: unknown[] = []): string[] => values.map(String);

export class UserSettings {
  readonly #platform: Platform;
  #meta?: Catalogue;
  /** The stored text when it was last read or written. */
  #storedText?: string | null;
  /** The values at that time. A setting with another value was changed in this tab. */
  #storedValues: Record<string, unknown> = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** The settings by key. Other modules read the values here. */
  get meta(): Catalogue {
    if (!this.#meta) this.meta = this.#platform.__getSettingsMeta();
    return this.#meta!;
  }
  set meta(meta: Catalogue) {
    this.#meta = meta;
    this.#rememberStored(undefined);
  }

  #rememberStored(text?: string | null): void {
    this.#storedText = text;
    this.#storedValues = Object.fromEntries(Object.entries(this.meta).map(([key, { value }]) => [key, value]));
  }

  forget = (): void => void (this.meta = this.#platform.__getSettingsMeta());

  init = (done?: Done): void => {
    const { app, istest } = this.#platform;
    this.meta = this.#platform.__getSettingsMeta();
    this.#readStored();
    app.user.features = { ...app.user.features, telegram: istest() ? 1 : 0 };
    if (!desktopIpc) return done?.(null);
    if (this.meta.autostart.value === undefined) {
      this.meta.autostart.value = true;
      this.#manageAutostart();
      this.save();
    }
    const request = Promise.resolve(this.#platform.ipcbridge?.request("autoLaunchIsEnabled", {}));
    void request
      .then((isEnabled) => void (this.meta.autostart.value = isEnabled))
      .catch((error: unknown) => console.warn("[corvel] autostart unknown:", error))
      .then(() => done?.(null));
  };

  load = (): Record<string, any> => {
    try {
      const stored: unknown = JSON.parse(readText(KEY) ?? "{}");
      return typeof stored === "object" && stored ? stored : {};
    } catch {
      return {};
    }
  };

  /**
   * Takes over the stored values, which another tab may have changed. A setting that was only changed in this tab keeps its
   * value.
   */
  #readStored(): void {
    const text = readText(KEY);
    if (text === this.#storedText) return;
    const isFirst = this.#storedText === undefined;
    this.#storedText = text;
    for (const [key, stored] of Object.entries(this.load())) {
      if (!Object.hasOwn(this.meta, key)) continue;
      const setting = this.meta[key];
      const { value, ...lists } = typeof stored === "object" && stored ? stored : { value: stored };
      const isChangedElsewhere = !isFirst && value !== this.#storedValues[key];
      if (isChangedElsewhere || setting.value === this.#storedValues[key]) setting.value = value;
      this.#storedValues[key] = value;
      if (setting.possibleValues?.length || !lists.possibleValues) continue;
      setting.possibleValues = texts(lists.possibleValues);
      setting.possibleValuesLabels = lists.possibleValuesLabels;
    }
  }

  save = (): void => {
    this.#readStored(); // keeps settings that were not loaded yet, or changed by another tab
    const entries = Object.entries(this.meta).map(([key, setting]) => {
      const { type, possibleValues, possibleValuesLabels, value } = setting;
      return [
        key,
        type === "VALUES" ? { possibleValues: texts(possibleValues), possibleValuesLabels, value } : setting,
      ];
    });
    const text = JSON.stringify(Object.fromEntries(entries));
    try {
      localStorage.setItem(KEY, text);
      this.#rememberStored(text);
    } catch (error) {
      console.warn("[corvel] settings not stored:", error);
    }
    this.#platform.firebase?.settings().catch((error) => console.warn("[corvel] settings not sent to proxies:", error));
  };

  #manageAutostart = (): void => desktopIpc?.send("electron-autoLaunchManage", { enable: this.meta.autostart.value });

  #change(key: string, value: any): void {
    this.#readStored();
    this.meta[key].value = this.meta[key].type === "BOOLEAN" ? boolnum(value) : value;
    this.save();
    const { modules, peertubeHandler } = this.#platform.app;
    if (key === "autostart") this.#manageAutostart();
    if (key === "canuseip") peertubeHandler?.clear?.();
    if (key !== "interfacemobilelayoutmenu") return;
    modules?.bnavigation?.module?.restart?.();
    modules?.menu?.module?.restart?.();
  }

  create = (key: string): Parameter => new Parameter(this.meta[key]);
  createall = (): Record<string, Parameter> =>
    Object.fromEntries(Object.keys(this.meta).map((key) => [key, this.create(key)]));

  /** The form: its groups of fields, and all fields by key. */
  compose = () => {
    const { app } = this.#platform;
    const o = this.createall();
    for (const [key, field] of Object.entries(o)) field._onChange = (value) => this.#change(key, value);
    const group = (name: string, keys: (string | false | undefined)[], className?: string) => ({
      name: app.localization.e(name),
      ...(className && { class: className }),
      options: keys.filter((key) => !!key).map((key) => o[key as string]),
    });
    const coins = app.nuvotdisable ? [] : ["win", "transactions"];
    const social = ["upvotes", "downvotes", "comments", "answers", "followers", "commentScore"];
    const shell = desktopIpc ? "autostart" : !page.cordova && "openlinksinelectron";
    const mayUseIp = typeof app.canuseip === "function" ? app.canuseip() : app.canuseip;
    const c = {
      posts: group("posts", ["preview", "commentsOrder"], "posts"),
      notifications: group("notifications", ["sound", ...coins, ...social], "notifications"),
      video: group("video", ["embedvideo", "videoautoplay2", "videop2p", desktopIpc && "videoTranscoding"]),
      stats: group("captionUserStats", ["sendUserStatistics"]),
      system: group("system", ["useanimations", shell, mayUseIp && "canuseip"]),
      ...(app.mobileview && { interface: group("interface", ["interfacemobilelayoutmenu"]) }),
    };
    return { c, o };
  };
}
