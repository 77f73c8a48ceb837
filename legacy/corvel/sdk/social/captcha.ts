/** The captchas of the proxies, which protect the free coins for new accounts. */
import { callBackErrorFirst, callBack, type Done, type ErrorFirst } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, readText } from "../../localStorage";

interface CaptchaData {
  id: string;
  /** Some proxies include the solution. */
  result?: string;
  angles?: unknown;
  done?: boolean;
}
type ProxyOptions = Parameters<Platform["app"]["api"]["fetchauth"]>[2];

const KEY = "capcha";

export class Captcha {
  readonly #platform: Platform;
  /** The id of the last captcha that a proxy sent. */
  current: string | null = null;
  /** The id of the last solved captcha. */
  done: string | null = null;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  load = (done?: () => void): void => {
    this.done = readText(KEY) || null;
    done?.();
  };

  save = (): void => writeText(KEY, this.done);

  get = (done?: Done<CaptchaData>, refresh?: boolean, options?: ProxyOptions): void =>
    callBack(this.#load("captcha", refresh, options), done);
  getHex = (done?: Done<CaptchaData>, refresh?: boolean, options?: ProxyOptions): void =>
    callBack(this.#load("captchaHex", refresh, options), done);
  make = (text: string, angles: unknown, done?: ErrorFirst<CaptchaData>, options?: ProxyOptions): void =>
    callBackErrorFirst(this.#solve(text, angles, options), done);

  async #load(path: "captcha" | "captchaHex", refresh?: boolean, options?: ProxyOptions): Promise<CaptchaData> {
    const { api, localization } = this.#platform.app;
    if (refresh) this.current = null;
    const isHex = path === "captchaHex";
    const parameters = { captcha: this.done || this.current, ...(isHex && { language: localization.key }) };
    const captcha: CaptchaData = await api.fetchauth(path, parameters, options);
    this.current = captcha.id;
    if (captcha.id !== this.done) this.done = null;
    this.save();
    if (!captcha.result || captcha.done) return captcha;
    await this.#solve(captcha.result, isHex ? captcha.angles : null, options);
    return { ...captcha, done: true };
  }

  async #solve(text: string, angles: unknown, options?: ProxyOptions): Promise<CaptchaData> {
    const answer = { captcha: this.current, text, angles: angles ?? null };
    const solved: CaptchaData = await this.#platform.app.api.fetchauth("makecaptcha", answer, options);
    if (solved.done === false) throw "captcha"; // a wrong solution
    this.done = solved.id;
    this.save();
    return solved;
  }
}
