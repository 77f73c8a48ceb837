/**
 * A new account has no coins to publish its profile with. A proxy gives it some, once for each account, after a captcha.
 * Where that stands is kept for the browsing session, so that a closed page costs nobody a second captcha.
 */
import { sessionVault } from "#shared/lib/storage/vault";
import { withTimeout } from "#shared/lib/async/timeout";
import { loadPlatform } from "#entities/platform/appInitializer";
import { recordName } from "./place";

interface Captcha {
  proxyId: string;
  captchaId?: string;
  isSolved?: boolean;
  /** Its proxy has taken no answer yet, or gave no coins for it. Another may be kinder. */
  isRefused?: boolean;
}

const NAME = "captcha";
const PROXY_TRIES = 3;

const current = (): Captcha | null => JSON.parse(sessionVault.get(recordName(NAME)) ?? "null");
const keep = (captcha: Captcha) => sessionVault.set(recordName(NAME), JSON.stringify(captcha));

export const isCaptchaSolved = (): boolean => current()?.isSolved ?? false;

/** Finds a proxy whose wallet for newcomers is ready, other than those. */
export async function findRegistrationProxy(others?: string[]): Promise<{ id: string }> {
  const platform = await loadPlatform();
  for (let tries = 0; tries < PROXY_TRIES; tries++) {
    const proxy = await platform.getRegistrationProxy(others);
    if (!proxy) continue;
    await keep({ proxyId: proxy.id });
    return proxy;
  }
  throw new Error(`All registration proxies failed (${PROXY_TRIES} attempts)`);
}

/** A new captcha: from the known proxy, or from another when that one fails or refuses; never from `others`. */
export async function fetchCaptcha(others: string[] = []): Promise<{ id: string; img: string }> {
  const last = current();
  if (last?.isRefused) await findRegistrationProxy([...others, last.proxyId]).catch(() => {}); // there may be no other
  const known = current();
  if (known) {
    try {
      return await askForCaptcha(known);
    } catch (error) {
      console.warn("[auth] captcha failed, trying another proxy:", error);
    }
  }
  return askForCaptcha({ proxyId: (await findRegistrationProxy(others)).id });
}

async function askForCaptcha({ proxyId, captchaId }: Captcha): Promise<{ id: string; img: string }> {
  const platform = await loadPlatform();
  const captcha = await platform.getCaptcha(proxyId, captchaId);
  if (!captcha.id) throw new Error("Failed to fetch captcha");
  await keep({ proxyId, captchaId: captcha.id });
  return captcha;
}

export async function submitCaptcha(text: string): Promise<void> {
  const captcha = current();
  if (!captcha?.captchaId) throw new Error("No captcha in progress");
  const platform = await loadPlatform();
  await keep({ ...captcha, isRefused: true });
  const { done } = await platform.solveCaptcha(captcha.proxyId, captcha.captchaId, text);
  if (!done) throw new Error("Incorrect captcha solution");
  await keep({ ...captcha, isSolved: true });
}

/**
 * Ends well when the account has coins or will get them, and tells which proxy says so. The request may have succeeded although
 * its answer got lost.
 */
export async function requestFreeCoins(address: string): Promise<string> {
  const captcha = current();
  if (!captcha?.captchaId || !captcha.isSolved) throw new Error("Registration state incomplete");
  const platform = await loadPlatform();
  try {
    await platform.requestFreeRegistration(address, captcha.captchaId, captcha.proxyId);
  } catch (error) {
    const hasCoins = withTimeout(platform.checkUnspents(address), 15_000, "checkUnspents");
    if (!(await hasCoins.catch(() => false))) {
      const mayTryAgain = typeof error !== "string" && !captcha.isRefused; // a text is the proxy's own refusal
      await keep({ ...captcha, isSolved: mayTryAgain, isRefused: true });
      throw error;
    }
  }
  return captcha.proxyId;
}
