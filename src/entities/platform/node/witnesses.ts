/**
 * One proxy alone could lie. Where somebody would sign, pay or mistake people because of its answer, a second one has to say
 * the same.
 */
import { withTimeout } from "../../../shared/lib/timeout.ts";
import type { Api } from "./api.ts";

export type Witnesses = Pick<Api, "rpc" | "rpcwide">;

declare const told: unique symbol;
/** What no proxy can have made up. Whatever signs or pays because of an answer takes it in this form only. */
export type Confirmed<T> = T & { readonly [told]: true };

export const PROXIES_DISAGREE = "proxies_disagree";
/** A silent proxy holds nobody up for longer. */
const PATIENCE_MS = 8000;

export interface Answer<T> {
  /** Its id. */
  proxy: string;
  answer: T;
}

/**
 * Asks each proxy once. The result gives what they answer in time, always in the same order of proxies, and may be called again: the
 * time runs from the question on.
 */
export function asking<T>(api: Witnesses, method: string, parameters: unknown[]) {
  const answers: Answer<T>[] = [];
  const changedata = (answer: T, proxy: string) => void answers.push({ proxy, answer });
  const asked = api.rpcwide(method, parameters, { changedata });
  const askedAt = performance.now();
  return async (patienceMs = PATIENCE_MS): Promise<Answer<T>[]> => {
    await withTimeout(asked, askedAt + patienceMs - performance.now(), method).catch(() => {}); // the others will do
    return answers.toSorted((a, b) => Number(a.proxy > b.proxy) - Number(a.proxy < b.proxy));
  };
}

/** What each proxy answers in time. */
export const askEach = <T>(
  api: Witnesses,
  method: string,
  parameters: unknown[],
  patienceMs?: number,
): Promise<Answer<T>[]> => asking<T>(api, method, parameters)(patienceMs);

/** As above, where it makes no difference who has said it. */
export const askAll = async <T>(...question: Parameters<typeof askEach>): Promise<T[]> =>
  (await askEach<T>(...question)).map(({ answer }) => answer);

/** What two of them say; nothing where each says something else. */
export const agreedBy = <T>(answers: T[], print: (answer: T) => string = JSON.stringify): T | undefined =>
  answers.find((one, i) => answers.slice(i + 1).some((other) => print(other) === print(one)));

/** Whether two of them say so, or the only one: who asks has something from a proxy that may not say it again. */
export const isTold = <T>(answers: T[], says: (answer: T) => boolean): boolean =>
  answers.filter(says).length >= Math.min(answers.length, 2);

/** What two proxies say. Fails where they differ, and where only one of two answers. */
export async function confirmed<T>(
  api: Witnesses & { get: Pick<Api["get"], "proxies"> },
  method: string,
  parameters: unknown[],
  print?: (answer: T) => string,
): Promise<Confirmed<T>> {
  const answers = await askAll<T>(api, method, parameters);
  if (!answers.length) await api.rpc(method, parameters); // tells why
  const answer = api.get.proxies().length > 1 ? agreedBy(answers, print) : answers[0];
  if (answer === undefined) throw PROXIES_DISAGREE;
  return answer as Confirmed<T>;
}

/** For readers: what two proxies say, or the only one that answers. Fails where they differ. */
export async function agreed<T>(
  api: Witnesses,
  method: string,
  parameters: unknown[],
  print?: (answer: T) => string,
): Promise<T> {
  const answers = await askAll<T>(api, method, parameters);
  if (!answers.length) return api.rpc(method, parameters); // tells why
  const answer = answers.length === 1 ? answers[0] : agreedBy(answers, print);
  if (answer === undefined) throw PROXIES_DISAGREE;
  return answer;
}
