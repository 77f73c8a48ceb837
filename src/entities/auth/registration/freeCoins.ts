/**
 * A new account needs coins to publish its profile. Proxies send some to each new account, after a captcha. Its state is stored
 * for the browsing session, so that the user needn't solve another one after a reload.
 */
import { sessionVault } from "#shared/lib/storage/vault";
import { withTimeout } from "#shared/lib/async/timeout";
import { loadPlatform } from "#entities/platform/appInitializer";
import { recordName } from "./slot";

interface Captcha {
  proxyId: string;
  captchaId?: string;
  isSolved?: boolean;
  /** The proxy has not accepted a solution so far, or sent no coins for it: the next captcha comes from another one. */
  isRefused?: boolean;
}

const NAME = "captcha";
const MAX_PROXY_REQUESTS = 3;

const load = (): Captcha | null => JSON.parse(sessionVault.get(recordName(NAME)) ?? "null");
const save = (captcha: Captcha) => sessionVault.set(recordName(NAME), JSON.stringify(captcha));

export const isCaptchaSolved = (): boolean => load()?.isSolved ?? false;

/** Finds a proxy that has coins for new accounts, and is not excluded. After `retryMs`, there is no further attempt. */
export async function findRegistrationProxy(excluded?: string[], retryMs = Infinity): Promise<{ id: string }> {
  const platform = await loadPlatform();
  const end = Date.now() + retryMs;
  for (let attempt = 0; attempt < MAX_PROXY_REQUESTS && Date.now() < end; attempt++) {
    const proxy = await platform.getRegistrationProxy(excluded);
    if (!proxy) continue;
    await save({ proxyId: proxy.id });
    return proxy;
  }
  throw new Error(`All registration proxies failed (${MAX_PROXY_REQUESTS} attempts)`);
}

/** Fetches a captcha from the last proxy, or from another one if that fails or has refused; never from an excluded one. */
export async function fetchCaptcha(excluded: string[] = []): Promise<{ id: string; img: string }> {
  const last = load();
  if (last?.isRefused) await findRegistrationProxy([...excluded, last.proxyId], 5000).catch(() => {}); // there may be no other
  const captcha = load();
  if (captcha) {
    try {
      return await fetchCaptchaFrom(captcha);
    } catch (error) {
      console.warn("[auth] captcha failed, trying another proxy:", error);
    }
  }
  return fetchCaptchaFrom({ proxyId: (await findRegistrationProxy(excluded)).id });
}

async function fetchCaptchaFrom({ proxyId, captchaId }: Captcha): Promise<{ id: string; img: string }> {
  const platform = await loadPlatform();
  const captcha = await platform.getCaptcha(proxyId, captchaId);
  if (!captcha.id) throw new Error("Failed to fetch captcha");
  await save({ proxyId, captchaId: captcha.id });
  return captcha;
}

export async function submitCaptcha(text: string): Promise<void> {
  const captcha = load();
  if (!captcha?.captchaId) throw new Error("No captcha in progress");
  const platform = await loadPlatform();
  await save({ ...captcha, isRefused: true });
  const { done } = await platform.solveCaptcha(captcha.proxyId, captcha.captchaId, text);
  if (!done) throw new Error("Incorrect captcha solution");
  await save({ ...captcha, isSolved: true });
}

/**
 * Requests coins for the account, and resolves to the proxy that promised them. After an error, the account may have its coins
 * all the same: the request succeeded, but its response was lost.
 */
export async function requestFreeCoins(address: string): Promise<string> {
  const captcha = load();
  if (!captcha?.captchaId || !captcha.isSolved) throw new Error("Registration state incomplete");
  const platform = await loadPlatform();
  try {
    await platform.requestFreeRegistration(address, captcha.captchaId, captcha.proxyId);
  } catch (error) {
    const hasCoins = withTimeout(platform.checkUnspents(address), 15_000, "checkUnspents");
    if (!(await hasCoins.catch(() => false))) {
      const mayRetry = typeof error !== "string" && !captcha.isRefused; // a string is the proxy's own refusal
      await save({ ...captcha, isSolved: mayRetry, isRefused: true });
      throw error;
    }
  }
  return captcha.proxyId;
}
