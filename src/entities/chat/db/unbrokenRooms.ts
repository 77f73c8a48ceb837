/**
 * Rooms without an unknown gap between the stored messages and those that arrive next. When the page starts, there are
 * none. A room is added once it was compared with the client, and removed when the sync may have skipped events.
 */
export class UnbrokenRooms {
  private readonly joined = new Set<string>();
  /** By room id, the events that have arrived and are not stored yet: it may take longer than what came after them. */
  private readonly awaited = new Map<string, Set<string>>();

  has(roomId: string): boolean {
    return this.joined.has(roomId);
  }

  /** Whether nothing is missing before what is stored now, `arrived` included. */
  isWhole(roomId: string, arrived: ReadonlySet<string> = new Set()): boolean {
    return this.has(roomId) && [...(this.awaited.get(roomId) ?? [])].every((eventId) => arrived.has(eventId));
  }

  /** The room was compared with the client, and what is missing is noted. */
  join(roomId: string): void {
    this.joined.add(roomId);
  }

  /** What arrives from now on, in one room or in all, may have passed over something. */
  breakOff(roomId?: string): void {
    for (const rooms of [this.joined, this.awaited])
      if (roomId === undefined) rooms.clear();
      else rooms.delete(roomId);
  }

  expect(roomId: string, eventId: string): void {
    this.awaited.set(roomId, (this.awaited.get(roomId) ?? new Set()).add(eventId));
  }

  /** They are stored, or will never be. */
  settle(roomId: string, eventIds: readonly string[]): void {
    const awaited = this.awaited.get(roomId);
    for (const eventId of eventIds) awaited?.delete(eventId);
    if (!awaited?.size) this.awaited.delete(roomId);
  }
}
