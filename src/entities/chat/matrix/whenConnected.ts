import { sleep } from "#shared/lib/async/timeout";
import type { MatrixClientService } from "./clientService";

const LIMIT_MS = 20_000;
const CHECK_MS = 50;

/**
 * Resolves once the client knows its account's rooms, or that the server can't be asked. What people begin while the page
 * still connects, which takes seconds on a phone, need not fail. Rejects when the chat ends, and when it takes too long.
 */
export async function whenConnected(service: MatrixClientService, ending: AbortSignal): Promise<void> {
  for (let waited = 0; !service.getSyncState(); waited += CHECK_MS) {
    if (waited > LIMIT_MS) throw new Error("not connected to the server yet");
    await sleep(CHECK_MS, ending);
  }
}
