import { StoredSync } from "./storedSync";
import type { StoreRequest } from "./syncStore";

const stored = new StoredSync(self.name);

addEventListener("message", async ({ data: [task, ...args], ports: [port] }: MessageEvent<StoreRequest>) => {
  try {
    const work = stored[task] as (...given: unknown[]) => Promise<unknown>;
    port.postMessage({ result: await work.apply(stored, args) });
  } catch (error) {
    port.postMessage({ error: String(error) });
  }
});

postMessage("loaded");
