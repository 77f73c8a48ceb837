/**
 * What to make of several proxies, of which one may lie, hang, be dead or behind. What its author has signed proves
 * itself, whoever tells it: see `queue/provenOutputs.ts`. What nobody signs counts once two say it, or the only one
 * that answers, and stays until two say otherwise.
 */
import { withTimeout } from "../../../shared/lib/timeout.ts";
import type { Api } from "./api.ts";
import { withoutThoseBehind } from "./behind.ts";
import { codeOf, TIMED_OUT } from "./failures.ts";
import { PATIENCE_MS } from "./proxyRequest.ts";

export type Proxies = Pick<Api, "rpc"> & { get: Pick<Api["get"], "proxies"> };

declare const sure: unique symbol;
/** Signed by its author, or told by two. Whatever signs or pays because of an answer takes it in this form only. */
export type Confirmed<T> = T & { readonly [sure]: true };

export const PROXIES_DISAGREE = "proxies_disagree";
const SHORT_PATIENCE_MS = 300;
const LIMIT_MS = 20_000;

/** `proxy`: its id. */
type Heard<T> = { proxy: string; answer: T } | { proxy: string; error: unknown };

const isSilence = (error: unknown): boolean => [undefined, 0, TIMED_OUT].includes(codeOf(error) as number);

/**
 * Once one has answered, others are waited for a little. Those that were silent a moment ago get hardly more time than that one has
 * taken, which on a slow line is much.
 */
export const patiently = <T>(asked: Promise<T>, { isSilent }: { isSilent: boolean }, tookMs = 0) =>
  withTimeout(asked, isSilent ? SHORT_PATIENCE_MS + tookMs : PATIENCE_MS, "another proxy's answer");

/** For questions of which one good answer is enough, whichever proxy gives it. `read` throws for others. */
export async function askAny<T>(
  api: Proxies,
  method: string,
  parameters: unknown[],
  read: (answer: any) => T = (answer) => answer,
): Promise<T> {
  const ask = (options?: { proxy: string }) => api.rpc(method, parameters, options).then(read);
  const first = ask();
  const askOthers = () => Promise.any(api.get.proxies().map((one) => patiently(ask({ proxy: one.id }), one)));
  return first.catch(askOthers).catch(() => first);
}

/** What each proxy says in time, or why it doesn't, always in the same order. */
export async function hearEach<T>(
  api: Proxies,
  method: string,
  parameters: unknown[],
  onAnswer?: (answer: T) => void,
): Promise<Heard<T>[]> {
  const begun = Date.now();
  const heard = new Map<string, Heard<T>>();
  const proxies = api.get.proxies();
  const asked = proxies.map(async ({ id: proxy }) => {
    try {
      const answer: T = await api.rpc(method, parameters, { proxy });
      heard.set(proxy, { proxy, answer });
      onAnswer?.(answer);
    } catch (error) {
      heard.set(proxy, { proxy, error });
      if (isSilence(error)) throw error;
    }
  });
  await withTimeout(Promise.any(asked), LIMIT_MS, method).catch(() => {});
  const tookMs = Date.now() - begun;
  await Promise.allSettled(asked.map((one, i) => patiently(one, proxies[i], tookMs)));
  return proxies.flatMap(({ id }) => heard.get(id) ?? []);
}

/**
 * What the proxies answer in time. Where they differ and the asker's address is given, those that are behind are left
 * out.
 */
export async function askAll<T>(
  api: Proxies,
  method: string,
  parameters: unknown[],
  asker?: string | null,
  onAnswer?: (answer: T) => void,
): Promise<T[]> {
  const heard = await hearEach<T>(api, method, parameters, onAnswer);
  const answers = heard.filter((one) => "answer" in one);
  const isDisputed = new Set(answers.map(({ answer }) => JSON.stringify(answer))).size > 1;
  const countable = asker && isDisputed ? await withoutThoseBehind(api, asker, answers) : answers;
  return countable.map(({ answer }) => answer);
}

/** What two of them say. */
export const agreedBy = <T>(answers: T[], print: (answer: T) => unknown = JSON.stringify): T | undefined =>
  answers.find((one, i) => answers.slice(i + 1).some((other) => print(other) === print(one)));

/**
 * What two of them say, else what was sure before, else what the only one says; nothing where each says something else.
 */
export const told = <T>(answers: T[], known?: T, print?: (answer: T) => unknown): T | undefined =>
  agreedBy(answers, print) ?? known ?? (answers.length === 1 ? answers[0] : undefined);

/** For readers. Fails where the proxies differ. */
export async function askTold<T>(api: Proxies, method: string, parameters: unknown[]): Promise<T> {
  const answers = await askAll<T>(api, method, parameters);
  if (!answers.length) return api.rpc(method, parameters); // tells why
  const answer = told(answers);
  if (answer === undefined) throw PROXIES_DISAGREE;
  return answer;
}
