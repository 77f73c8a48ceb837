import { StoredSync } from "./storedSync";
import type { StoreRequest } from "./syncStore";

const stored = new StoredSync(self.name);

addEventListener("message", async ({ data: [method, ...args], ports: [port] }: MessageEvent<StoreRequest>) => {
  try {
    const run = stored[method] as (...given: unknown[]) => Promise<unknown>;
    port.postMessage({ result: await run.apply(stored, args) });
  } catch (error) {
    port.postMessage({ error: String(error) });
  }
});

postMessage("loaded");
