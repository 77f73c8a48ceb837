import { sleep } from "#shared/lib/async/timeout";
import type { MatrixClientService } from "./clientService";

const TIMEOUT_MS = 20_000;
const CHECK_INTERVAL_MS = 50;

/**
 * Resolves at the client's first sync state, so that what the user starts while the page still connects does not fail.
 * Rejects after a timeout, or when the signal says that the account was left.
 */
export async function whenConnected(service: MatrixClientService, closeSignal: AbortSignal): Promise<void> {
  for (let waited = 0; !service.getSyncState(); waited += CHECK_INTERVAL_MS) {
    if (waited > TIMEOUT_MS) throw new Error("not connected to the server yet");
    await sleep(CHECK_INTERVAL_MS, closeSignal);
  }
}
