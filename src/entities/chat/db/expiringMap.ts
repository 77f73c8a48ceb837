const TTL_MS = 300_000;
const MAX_SIZE = 200;

/** Keeps values by event id for a few minutes. */
export class ExpiringMap<Value> {
  /** Oldest first. */
  private readonly entries = new Map<string, { value: Value; since: number }>();

  get(eventId: string): Value | undefined {
    this.evict();
    return this.entries.get(eventId)?.value;
  }

  set(eventId: string, value: Value): void {
    this.entries.delete(eventId);
    this.entries.set(eventId, { value, since: Date.now() });
    this.evict();
  }

  private evict(): void {
    for (const [eventId, { since }] of this.entries) {
      if (this.entries.size <= MAX_SIZE && Date.now() - since <= TTL_MS) return;
      this.entries.delete(eventId);
    }
  }
}
