import { withTimeout } from "#shared/lib/async/timeout";

/** `done` may get a result, and after it what went wrong. */
type Loader = (done: (result?: any, error?: unknown) => void) => void;

const PATIENCE_MS = 15_000;

/** All at once. Who fails or stays silent is left behind. */
export async function loadAll(loaders: Record<string, Loader>): Promise<void> {
  const loading = Object.entries(loaders).map(([name, load]) => {
    const answer = new Promise<void>((done, fail) => load((_result, error) => (error ? fail(error) : done())));
    return withTimeout(answer, PATIENCE_MS, name).catch((error) => console.warn("[corvel]", name, error));
  });
  await Promise.all(loading);
}
