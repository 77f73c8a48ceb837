import { sleep } from "#shared/lib/async/timeout";

/**
 * Answers everybody who asks within a moment with one call, or more where it can't take so many. Whoever asks for an id that is waited
 * for already shares its answer.
 */
export function batched<T>(delayMs: number, load: (ids: string[]) => Promise<(id: string) => T>, most = Infinity) {
  let next: { ids: Set<string>; answer: Promise<(id: string) => T> } | undefined;

  async function start(ids: Set<string>) {
    await sleep(delayMs);
    if (next?.ids === ids) next = undefined;
    return load([...ids]);
  }

  return async (id: string): Promise<T> => {
    if (!next || next.ids.size === most) {
      const ids = new Set<string>();
      next = { ids, answer: start(ids) };
    }
    next.ids.add(id);
    return (await next.answer)(id);
  };
}
