import { sleep } from "#shared/lib/async/timeout";

const CHUNK_SIZE = 30;
const CHUNK_PAUSE_MS = 50;
const IDLE_DEADLINE_MS = 2000;
const IDLE_FALLBACK_MS = 50;

function whenIdle(work: () => void): void {
  if ("requestIdleCallback" in globalThis) requestIdleCallback(work, { timeout: IDLE_DEADLINE_MS });
  else setTimeout(work, IDLE_FALLBACK_MS);
}

/** Collects the addresses that lists request while scrolling, and loads them in chunks when the page is idle. */
export class ProfileBatchLoader {
  /** While set, single loads don't notify the views. `onDone` does it once for all of them. */
  isFlushing = false;

  private readonly pending = new Set<string>();
  private isScheduled = false;

  constructor(
    private readonly loadChunk: (addresses: string[]) => Promise<void>,
    private readonly onDone: () => void,
  ) {}

  load(addresses: string[]): void {
    for (const address of addresses) if (address) this.pending.add(address);
    this.schedule();
  }

  async flush(): Promise<void> {
    this.isScheduled = false;
    if (!this.pending.size || this.isFlushing) return;
    this.isFlushing = true;
    while (this.pending.size) {
      const chunk = [...this.pending].slice(0, CHUNK_SIZE);
      for (const address of chunk) this.pending.delete(address);
      await this.loadChunk(chunk).catch(() => {});
      if (this.pending.size) await sleep(CHUNK_PAUSE_MS);
    }
    this.isFlushing = false;
    this.onDone();
  }

  clear(): void {
    this.pending.clear();
  }

  private schedule(): void {
    if (this.isScheduled || this.isFlushing || !this.pending.size) return;
    this.isScheduled = true;
    whenIdle(() => void this.flush());
  }
}
