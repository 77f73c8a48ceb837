/** Named timers with one owner. Starting a timer again replaces it, and all timers can be stopped together. */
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

  /** Called when the owner is closed: asynchronous work that ends later can't start another timer. */
  end(): void {
    this.clearAll();
    this.isEnded = true;
  }
}
