/**
 * Rooms without an unknown gap between the stored messages and those that arrive next. When the page starts, there are
 * none. A room is added once its stored messages were compared with the client's, and removed when the sync may have skipped
 * events.
 */
export class GaplessRooms {
  private readonly rooms = new Set<string>();
  /** By room id, the events that were received and are not stored yet. Later ones may be stored before them. */
  private readonly unstored = new Map<string, Set<string>>();

  has(roomId: string): boolean {
    return this.rooms.has(roomId);
  }

  /** Whether no message is missing once the events `storing` are stored. */
  hasNoGap(roomId: string, storing: ReadonlySet<string> = new Set()): boolean {
    return this.has(roomId) && [...(this.unstored.get(roomId) ?? [])].every((eventId) => storing.has(eventId));
  }

  /** The room was compared with the client, and its gaps are recorded. */
  add(roomId: string): void {
    this.rooms.add(roomId);
  }

  /** The sync may have skipped events, in one room or in all. */
  invalidate(roomId?: string): void {
    for (const rooms of [this.rooms, this.unstored])
      if (roomId === undefined) rooms.clear();
      else rooms.delete(roomId);
  }

  markReceived(roomId: string, eventId: string): void {
    this.unstored.set(roomId, (this.unstored.get(roomId) ?? new Set()).add(eventId));
  }

  /** The events are stored, or never will be. */
  confirmStored(roomId: string, eventIds: readonly string[]): void {
    const unstored = this.unstored.get(roomId);
    for (const eventId of eventIds) unstored?.delete(eventId);
    if (!unstored?.size) this.unstored.delete(roomId);
  }
}
