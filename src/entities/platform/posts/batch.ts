/**
 * Answers everybody who asks within a moment with one call. Whoever asks for an id that is waited for already shares its
 * answer.
 */
export function batched<T>(delayMs: number, load: (ids: string[]) => Promise<(id: string) => T>) {
  let next: { ids: Set<string>; answer: Promise<(id: string) => T> } | undefined;

  async function start(ids: Set<string>) {
    await new Promise((resolve) => setTimeout(resolve, delayMs));
    next = undefined;
    return load([...ids]);
  }

  return async (id: string): Promise<T> => {
    if (!next) {
      const ids = new Set<string>();
      next = { ids, answer: start(ids) };
    }
    next.ids.add(id);
    return (await next.answer)(id);
  };
}
