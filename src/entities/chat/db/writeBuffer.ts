/** Collects items and hands them on in batches, one batch after the other. */
export class WriteBuffer<Item> {
  private buffer: Item[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;
  private inFlight = Promise.resolve();
  private disposed = false;
  private readonly delayMs: number;
  private readonly maxSize: number;

  constructor(
    private readonly onFlush: (items: Item[]) => Promise<void>,
    { delayMs = 150, maxSize = 50 } = {},
  ) {
    this.delayMs = delayMs;
    this.maxSize = maxSize;
  }

  /** The first item of a batch sets its time; `maxSize` items end it at once. */
  enqueue(item: Item): void {
    if (this.disposed) return;
    this.buffer.push(item);
    if (this.buffer.length >= this.maxSize) void this.flushNow();
    else this.timer ??= setTimeout(() => void this.flushNow(), this.delayMs);
  }

  /** Resolves when everything enqueued so far has been handed on. A batch that fails is logged and not repeated. */
  flushNow(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    if (this.buffer.length) {
      const items = this.buffer;
      this.buffer = [];
      this.inFlight = this.inFlight
        .then(() => this.onFlush(items))
        .catch((error: unknown) => console.error("[WriteBuffer] flush failed:", error));
    }
    return this.inFlight;
  }

  /** Hands on what is left; later items are ignored. */
  dispose(): Promise<void> {
    this.disposed = true;
    return this.flushNow();
  }
}
