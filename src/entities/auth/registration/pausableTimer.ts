/** Measures elapsed time without pauses, in milliseconds. */
export class PausableTimer {
  private pausedSince: number | null = null;
  private pausedFor = 0;

  constructor(private readonly startedAt = Date.now()) {}

  pause(now = Date.now()): void {
    this.pausedSince ??= now;
  }

  resume(now = Date.now()): void {
    if (this.pausedSince !== null) this.pausedFor += now - this.pausedSince;
    this.pausedSince = null;
  }

  elapsed(now = Date.now()): number {
    return (this.pausedSince ?? now) - this.startedAt - this.pausedFor;
  }
}
