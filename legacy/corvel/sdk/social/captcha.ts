/** Riddles of the proxies, which give coins to newcomers only for a solved one. */
import { callBackErrorFirst, callBack, type Done, type ErrorFirst } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, readText } from "../../localStorage";

interface Riddle {
  id: string;
  /** Some proxies hand out the solution too. */
  result?: string;
  angles?: unknown;
  done?: boolean;
}
type ProxyOptions = Parameters<Platform["app"]["api"]["fetchauth"]>[2];

const KEY = "capcha";

export class Captcha {
  readonly #platform: Platform;
  /** The last one that a proxy has given. */
  current: string | null = null;
  /** The last solved one. */
  done: string | null = null;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  load = (done?: () => void): void => {
    this.done = readText(KEY) || null;
    done?.();
  };

  save = (): void => writeText(KEY, this.done);

  get = (done?: Done<Riddle>, refresh?: boolean, options?: ProxyOptions): void =>
    callBack(this.#ask("captcha", refresh, options), done);
  getHex = (done?: Done<Riddle>, refresh?: boolean, options?: ProxyOptions): void =>
    callBack(this.#ask("captchaHex", refresh, options), done);
  make = (text: string, angles: unknown, done?: ErrorFirst<Riddle>, options?: ProxyOptions): void =>
    callBackErrorFirst(this.#solve(text, angles, options), done);

  async #ask(path: "captcha" | "captchaHex", refresh?: boolean, options?: ProxyOptions): Promise<Riddle> {
    const { api, localization } = this.#platform.app;
    if (refresh) this.current = null;
    const isHex = path === "captchaHex";
    const known = { captcha: this.done || this.current, ...(isHex && { language: localization.key }) };
    const riddle: Riddle = await api.fetchauth(path, known, options);
    this.current = riddle.id;
    if (riddle.id !== this.done) this.done = null;
    this.save();
    if (!riddle.result || riddle.done) return riddle;
    await this.#solve(riddle.result, isHex ? riddle.angles : null, options);
    return { ...riddle, done: true };
  }

  async #solve(text: string, angles: unknown, options?: ProxyOptions): Promise<Riddle> {
    const answer = { captcha: this.current, text, angles: angles ?? null };
    const solved: Riddle = await this.#platform.app.api.fetchauth("makecaptcha", answer, options);
    if (solved.done === false) throw "captcha"; // as proxies say it of a riddle that isn't solved
    this.done = solved.id;
    this.save();
    return solved;
  }
}
