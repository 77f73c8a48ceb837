import { withTimeout } from "#shared/lib/async/timeout";

/** `done` may get a result, and an error after it. */
type Loader = (done: (result?: any, error?: unknown) => void) => void;

const TIMEOUT_MS = 15_000;

/** Runs all loaders at once. One that fails or takes too long is logged and doesn't stop the start. */
export async function loadAll(loaders: Record<string, Loader>): Promise<void> {
  const loading = Object.entries(loaders).map(([name, load]) => {
    const loaded = new Promise<void>((done, fail) => load((_result, error) => (error ? fail(error) : done())));
    return withTimeout(loaded, TIMEOUT_MS, name).catch((error) => console.warn("[corvel]", name, error));
  });
  await Promise.all(loading);
}
