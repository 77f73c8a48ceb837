/** Limits how many tasks run at the same time. Others wait, until their signal is aborted. */
export class Semaphore {
  private readonly waiting = new Set<() => void>();

  constructor(private free: number) {}

  /** Resolves to a function that has to be called at the end of the task. */
  async acquire(signal: AbortSignal): Promise<() => void> {
    signal.throwIfAborted();
    if (this.free) this.free--;
    else await this.wait(signal);
    return () => this.release();
  }

  private wait(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      this.waiting.add(resolve);
      const cancel = () => {
        if (this.waiting.delete(resolve)) reject(signal.reason);
      };
      signal.addEventListener("abort", cancel, { once: true });
    });
  }

  private release(): void {
    const [next] = this.waiting;
    if (!next) {
      this.free++;
      return;
    }
    this.waiting.delete(next);
    next();
  }
}
