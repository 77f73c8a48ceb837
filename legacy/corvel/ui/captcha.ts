/*
 * Solving a captcha takes up to two requests to the proxy. The first one returns a captcha that
 * may already be marked as done, and then no window opens. Otherwise a window gets that captcha
 * together with callbacks that can fetch a new one and settle the returned promise.
 */
import { globalpreloader } from "../../toolkit/index";
import type { Opened } from "../host";
import type { Platform } from "../platform";

type Captchas = Platform["sdk"]["captcha"];
type Captcha = Parameters<NonNullable<Parameters<Captchas["get"]>[0]>>[0];

/** Shows the proxy's captcha to the user, unless one was solved lately. Rejects with a short code. */
export async function solveCaptcha(
  { app, sdk }: Platform,
  reason: string,
  onComponent?: (component: Opened) => void,
  proxyOptions: { proxy?: string } = {},
): Promise<Captcha> {
  const proxy = app.api.get.byid(proxyOptions.proxy);
  if (!proxy) throw "noproxy";
  if (!(await new Promise<boolean>((answer) => app.user.isState(answer)))) throw "state";

  const ask = (isNew: boolean) =>
    new Promise<NonNullable<Captcha>>((done, fail) => {
      // The preloader covers one request and is hidden before the result is examined, so a failed
      // request doesn't leave it on the screen.
      globalpreloader(true);
      const answered = (captcha: Captcha, error?: unknown) => {
        globalpreloader(false);
        if (captcha) return done(captcha);
        console.warn("[corvel] no captcha:", error);
        fail("network");
      };
      sdk.captcha[proxy.hasHexCaptcha() ? "getHex" : "get"](answered, isNew, { ...proxyOptions, proxy: proxy.id });
    });
  const captcha = await ask(false);
  if (captcha.done) return captcha;

  return new Promise((success, reject) => {
    const getcapcha = async () => ({ captcha: await ask(true) });
    // A promise settles once, so a `fail` that comes after `success` changes nothing.
    const fail = () => reject("close");
    app.nav.api.load({
      open: true,
      id: "captcha",
      inWnd: true,
      essenseData: { captcha, proxyOptions, reason, getcapcha, success, fail },
      clbk: (_data, component) => component && onComponent?.(component),
    });
  });
}
