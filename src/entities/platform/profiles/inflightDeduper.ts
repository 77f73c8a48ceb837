/** Callers that load the same key at the same time share one request. */
export class InflightDeduper {
  private readonly running = new Map<string, Promise<unknown>>();

  get size(): number {
    return this.running.size;
  }

  has(key: string): boolean {
    return this.running.has(key);
  }

  async dedupe(key: string, load: () => Promise<unknown>): Promise<void> {
    await (this.running.get(key) ?? this.remember([key], load()));
  }

  /**
   * Loads all keys that are not being loaded yet with one call, and waits for the others too. Returns the keys of that
   * call.
   */
  async dedupeBatch(keys: string[], load: (keys: string[]) => Promise<unknown>): Promise<string[]> {
    const missing = keys.filter((key) => !this.has(key));
    const others = keys.map((key) => this.running.get(key));
    await Promise.allSettled([...others, missing.length ? this.remember(missing, load(missing)) : undefined]);
    return missing;
  }

  private remember(keys: string[], load: Promise<unknown>): Promise<unknown> {
    const forget = () => keys.forEach((key) => this.running.delete(key));
    const shared = load.finally(forget);
    for (const key of keys) this.running.set(key, shared);
    return shared;
  }
}
