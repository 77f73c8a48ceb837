/** What a newcomer asks of one of the platform's proxies: a captcha, and with its solution the first coins. */
import { withTimeout } from "#shared/lib/timeout";
import type { Api } from "./legacy";

export const PROXY_CALL_TIMEOUT_MS = 15_000;

export interface Captcha {
  id: string;
  img: string;
}

/** Throws when the proxy could not be asked, so that a lost network does not read as a wrong answer. */
async function askProxy<T>(api: Api, proxy: string, path: string, data: object, label: string): Promise<T> {
  const answer = await withTimeout(api.fetchauth(path, data, { proxy }), PROXY_CALL_TIMEOUT_MS, label);
  return answer.data ?? answer;
}

export const fetchCaptcha = (api: Api, proxy: string, captcha: string | null): Promise<Captcha> =>
  askProxy(api, proxy, "captcha", { captcha }, "getCaptcha");

export const sendCaptchaSolution = (api: Api, proxy: string, captcha: string, text: string) =>
  askProxy<{ done?: boolean }>(api, proxy, "makecaptcha", { captcha, text, angles: null }, "solveCaptcha");

export const askForFreeCoins = (api: Api, proxy: string, address: string, captcha: string): Promise<unknown> =>
  askProxy(api, proxy, "free/balance", { address, captcha, key: "registration" }, "requestFreeRegistration");
