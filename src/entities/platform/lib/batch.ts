import { sleep } from "#shared/lib/async/timeout";

/**
 * Collects the ids that are requested within a short time, and loads them with one call, or several if there are too
 * many. Requests for the same id share the result.
 */
export function batched<T>(delayMs: number, load: (ids: string[]) => Promise<(id: string) => T>, maxIds = Infinity) {
  let next: { ids: Set<string>; answer: Promise<(id: string) => T> } | undefined;

  async function start(ids: Set<string>) {
    await sleep(delayMs);
    if (next?.ids === ids) next = undefined;
    return load([...ids]);
  }

  return async (id: string): Promise<T> => {
    if (!next || next.ids.size === maxIds) {
      const ids = new Set<string>();
      next = { ids, answer: start(ids) };
    }
    next.ids.add(id);
    return (await next.answer)(id);
  };
}
