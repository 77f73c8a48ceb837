/** What the user has set, and the form for it. */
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
  /** As it was last read or written. */
  #known?: string | null;
  /** The values then. A setting that has another one was set here, and counts also where nothing can be written. */
  #settled: Record<string, unknown> = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** By setting. Others read the values here. */
  get meta(): Catalogue {
    if (!this.#meta) this.meta = this.#platform.__getSettingsMeta();
    return this.#meta!;
  }
  set meta(meta: Catalogue) {
    this.#meta = meta;
    this.#settle(undefined);
  }

  #settle(text?: string | null): void {
    this.#known = text;
    this.#settled = Object.fromEntries(Object.entries(this.meta).map(([key, { value }]) => [key, value]));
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
    const answer = Promise.resolve(this.#platform.ipcbridge?.request("autoLaunchIsEnabled", {}));
    void answer
      .then((isEnabled) => void (this.meta.autostart.value = isEnabled))
      .catch((error: unknown) => console.warn("[corvel] the shell doesn't tell whether it starts by itself:", error))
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

  #readStored(): void {
    const text = readText(KEY);
    if (text === this.#known) return;
    const isFirst = this.#known === undefined;
    this.#known = text;
    for (const [key, stored] of Object.entries(this.load())) {
      if (!Object.hasOwn(this.meta, key)) continue;
      const setting = this.meta[key];
      const { value, ...lists } = typeof stored === "object" && stored ? stored : { value: stored };
      const isNewer = !isFirst && value !== this.#settled[key];
      if (isNewer || setting.value === this.#settled[key]) setting.value = value;
      this.#settled[key] = value;
      if (setting.possibleValues?.length || !lists.possibleValues) continue;
      setting.possibleValues = texts(lists.possibleValues);
      setting.possibleValuesLabels = lists.possibleValuesLabels;
    }
  }

  save = (): void => {
    this.#readStored(); // a guest has the usual ones here, and another tab may have changed some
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
      this.#settle(text);
    } catch (error) {
      console.warn("[corvel] settings not stored:", error);
    }
    this.#platform.firebase?.settings().catch((error) => console.warn("[corvel] proxies not told of settings:", error));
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

  /** The form: groups of fields, and all fields by setting. */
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
