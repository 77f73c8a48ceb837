/**
 * Decides which answer to trust when the platform's proxies disagree: one of them may lie, hang, be offline or lag
 * behind the chain. Data that its author has signed needs none of this, see `queue/verifiedTransactions.ts`. Anything
 * else is trusted once two proxies agree, or while only one answers, and then until two agree on something else.
 */
import { withTimeout } from "#shared/lib/async/timeout";
import type { Api } from "./api";
import { withoutLagging } from "./laggingNodes";
import { codeOf, TIMED_OUT } from "./failures";
import { GRACE_MS } from "./proxyRequest";

export type Proxies = Pick<Api, "rpc"> & { get: Pick<Api["get"], "proxies"> };

declare const verified: unique symbol;
/** Signed by its author, or confirmed by two proxies. Code that signs or pays because of an answer requires this type. */
export type Verified<T> = T & { readonly [verified]: true };

export const PROXIES_DISAGREE = "proxies_disagree";
const SHORT_GRACE_MS = 300;
const TIMEOUT_MS = 20_000;

/** `proxy` is its id. */
type ProxyResult = { proxy: string; answer: unknown } | { proxy: string; error: unknown };

const isUnanswered = (error: unknown): boolean => [undefined, 0, TIMED_OUT].includes(codeOf(error) as number);

/**
 * Once one proxy has answered, the others get a short grace period. It is much shorter for a proxy that did not answer
 * lately; `tookMs`, the time that the first answer took, is added, since all are slow on a slow connection.
 */
export const withGracePeriod = <T>(request: Promise<T>, { isUnresponsive }: { isUnresponsive: boolean }, tookMs = 0) =>
  withTimeout(request, isUnresponsive ? SHORT_GRACE_MS + tookMs : GRACE_MS, "another proxy's answer");

/** For questions that a single valid answer settles. `read` throws for an invalid one. */
export async function askAny<T>(
  api: Proxies,
  method: string,
  parameters: unknown[],
  read: (answer: unknown) => T,
): Promise<T> {
  const ask = (options?: { proxy: string }) => api.rpc(method, parameters, options).then(read);
  const first = ask();
  const askOthers = () => Promise.any(api.get.proxies().map((one) => withGracePeriod(ask({ proxy: one.id }), one)));
  return first.catch(askOthers).catch(() => first);
}

/** The answer or error of each proxy that responds in time, in the order of the proxies. */
export async function askEach(
  api: Proxies,
  method: string,
  parameters: unknown[],
  onAnswer?: (answer: unknown) => void,
): Promise<ProxyResult[]> {
  const startedAt = Date.now();
  const results = new Map<string, ProxyResult>();
  const proxies = api.get.proxies();
  const requests = proxies.map(async ({ id: proxy }) => {
    try {
      const answer = await api.rpc(method, parameters, { proxy });
      results.set(proxy, { proxy, answer });
      onAnswer?.(answer);
    } catch (error) {
      results.set(proxy, { proxy, error });
      if (isUnanswered(error)) throw error;
    }
  });
  await withTimeout(Promise.any(requests), TIMEOUT_MS, method).catch(() => {});
  const tookMs = Date.now() - startedAt;
  await Promise.allSettled(requests.map((request, i) => withGracePeriod(request, proxies[i], tookMs)));
  return proxies.flatMap(({ id }) => results.get(id) ?? []);
}

/**
 * All answers that arrive in time. With the `asker`, the address of the account that asks, proxies that lag behind the
 * chain are left out when the answers differ.
 */
export async function askAll(
  api: Proxies,
  method: string,
  parameters: unknown[],
  asker?: string | null,
  onAnswer?: (answer: unknown) => void,
): Promise<unknown[]> {
  const results = await askEach(api, method, parameters, onAnswer);
  const answers = results.filter((one) => "answer" in one);
  const isDisputed = new Set(answers.map(({ answer }) => JSON.stringify(answer))).size > 1;
  const upToDate = asker && isDisputed ? await withoutLagging(api, asker, answers) : answers;
  return upToDate.map(({ answer }) => answer);
}

/** The answer that two proxies agree on: both have the same `fingerprint`. */
export const quorumOf = <T>(answers: T[], fingerprint: (answer: T) => unknown = JSON.stringify): T | undefined =>
  answers.find((one, i) => answers.slice(i + 1).some((other) => fingerprint(other) === fingerprint(one)));

/**
 * The answer that two proxies agree on, else the one trusted before, else the only one. Undefined when all differ and
 * none was trusted before.
 */
export const trustedAnswer = <T>(
  answers: T[],
  trustedBefore?: T,
  fingerprint?: (answer: T) => unknown,
): T | undefined => quorumOf(answers, fingerprint) ?? trustedBefore ?? (answers.length === 1 ? answers[0] : undefined);

/** Throws `PROXIES_DISAGREE` when no answer can be trusted. Good enough to show, not to sign. */
export async function askTrusted(api: Proxies, method: string, parameters: unknown[]): Promise<unknown> {
  const answers = await askAll(api, method, parameters);
  if (!answers.length) return api.rpc(method, parameters); // throws the reason
  const answer = trustedAnswer(answers);
  if (answer === undefined) throw PROXIES_DISAGREE;
  return answer;
}
