/** Named timers with one owner: starting one again replaces it, and all of them can be ended together. */
export class Timers {
  private isEnded = false;
  private readonly running = new Map<string, () => void>();

  start(name: string, delayMs: number, work: () => void): void {
    this.clear(name);
    if (this.isEnded) return;
    const id = setTimeout(() => {
      this.running.delete(name);
      work();
    }, delayMs);
    this.running.set(name, () => clearTimeout(id));
  }

  repeat(name: string, intervalMs: number, work: () => void): void {
    this.clear(name);
    if (this.isEnded) return;
    const id = setInterval(work, intervalMs);
    this.running.set(name, () => clearInterval(id));
  }

  isRunning(name: string): boolean {
    return this.running.has(name);
  }

  clear(name: string): void {
    this.running.get(name)?.();
    this.running.delete(name);
  }

  clearAll(): void {
    for (const stop of this.running.values()) stop();
    this.running.clear();
  }

  /** The owner has ended: work that was still under way starts no timer any more. */
  end(): void {
    this.clearAll();
    this.isEnded = true;
  }
}
