/** A few may work at once; the others wait in line, and leave it when their signal is aborted. */
export class Semaphore {
  private readonly line = new Set<() => void>();

  constructor(private free: number) {}

  /** Resolves to how the place is given back. */
  async take(signal: AbortSignal): Promise<() => void> {
    signal.throwIfAborted();
    if (this.free) this.free--;
    else await this.waitInLine(signal);
    return () => this.giveBack();
  }

  private waitInLine(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      this.line.add(resolve);
      signal.addEventListener("abort", () => this.line.delete(resolve) && reject(signal.reason), { once: true });
    });
  }

  private giveBack(): void {
    const [next] = this.line;
    if (!next) return void this.free++;
    this.line.delete(next);
    next();
  }
}
