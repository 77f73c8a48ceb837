/** How the platform object starts: first the nodes, then what belongs to the signed-in user. */
import { withTimeout } from "../../src/shared/lib/timeout.ts";
import type { Done } from "./answer.ts";
import type { Platform } from "./platform.ts";

const PROXY_PATIENCE_MS = 6000;
const LOADER_PATIENCE_MS = 15_000;

/** All at once. Who fails or stays silent is left behind. */
async function loadAll(loaders: Record<string, (done: Done) => void>): Promise<void> {
  const loading = Object.entries(loaders).map(([name, load]) =>
    withTimeout(new Promise<unknown>(load), LOADER_PATIENCE_MS, name).catch((error) => console.warn("[corvel]", error)),
  );
  await Promise.all(loading);
}

/** `signal` ends what this start leaves running. */
export async function start(platform: Platform, signal: AbortSignal): Promise<void> {
  const { app, sdk } = platform;
  sdk.syncStorage.init();
  await app.api.wait.ready("use", PROXY_PATIENCE_MS);
  if (signal.aborted) return;
  const isSignedIn = await new Promise<boolean>((answer) => app.user.isState(answer));
  if (isSignedIn && !signal.aborted) await prepareUser(platform);
}

async function prepareUser({ app }: Platform): Promise<void> {
  await app.Actions.prepare();
  await loadAll({});
  app.Actions.addAccount(app.user.address.value!);
}
