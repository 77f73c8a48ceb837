/** Collects items, and passes them on in batches, one after the other. */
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

  /** A batch is written `delayMs` after its first item, or as soon as it has `maxSize` items. */
  enqueue(item: Item): void {
    if (this.disposed) return;
    this.buffer.push(item);
    if (this.buffer.length >= this.maxSize) void this.flushNow();
    else this.timer ??= setTimeout(() => void this.flushNow(), this.delayMs);
  }

  /** Resolves once all batches are written. A batch that fails is logged and not retried. */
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

  /** Writes the last batch. Later items are ignored. */
  dispose(): Promise<void> {
    this.disposed = true;
    return this.flushNow();
  }
}
