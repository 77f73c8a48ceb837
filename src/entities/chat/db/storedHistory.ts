/**
 * Knows which messages of a room may be missing on this device. The sync brings only the last few events of each room, so the
 * stored history can look like this:
 *
 *   ░░ gap ░░ ██ messages ██ ░░ gap ░░ ██ messages ██ ░ ? ░ ██ messages ██▶ new events
 *            │             │                        │
 *          after          upTo                  joinedUpTo
 *
 * `after` and `upTo` are the ends of a range without a gap (`ContiguousRange`). The `after` and `before` of a
 * `HistoryGap` are the ends of the gap.
 *
 * Messages may be missing in two places:
 * - in a gap. It is recorded, and shrinks as pages of history are loaded.
 * - right after `joinedUpTo`. Later messages are stored, but the sync may have skipped some before them.
 *
 * The second case ends when the room is compared: if its stored messages don't overlap with those that the client holds, the gap
 * between them is recorded (`findGaps.ts` in the chat store). A room is compared when it is needed, and again after the sync may
 * have skipped events.
 *
 * | mark         | kept in        | meaning                                      | set by               | cleared by        |
 * | ------------ | -------------- | -------------------------------------------- | -------------------- | ----------------- |
 * | gaps         | `syncState`    | messages are missing between two times       | `recordGap`,         | `markPageLoaded`, |
 * |              |                |                                              | `addGapAfter`,       | `markRangeLoaded` |
 * |              |                |                                              | `markIncomplete`     |                   |
 * | `joinedUpTo` | row of a room  | an unrecorded gap may begin at this time     | `findUnrecordedGap`, | `endComparison`,  |
 * |              |                |                                              | `markPageLoaded`     | the next message  |
 * | comparison   | memory         | all gaps are recorded, and new events follow | `endComparison`      | `compareAgain`    |
 * | `isTraced`   | row of message | gaps before it are recorded: older versions, | `mergeMessages.ts`   | never             |
 * |              |                | which don't set this mark, have missed some  |                      |                   |
 */
import type { LocalMessage, LocalRoom } from "#entities/chat/types";
import { KeyedMutex } from "#shared/lib/async/keyedMutex";
import type { ChatDatabase } from "./database";
import {
  type ContiguousRange,
  gapsKey,
  type HistoryGap,
  type HistoryPage,
  isGapBefore,
  type LoadedRange,
  rangeAround,
  WHOLE_HISTORY,
  withGap,
  withoutLoaded,
  withoutPage,
  withoutToken,
} from "./historyGaps";
import { getLastSentTime, getLastTimeOfOthers, inRoom } from "./readMessages";

/** What the client holds of a room: the newest part of its timeline, which has no gaps. */
export interface ClientTimeline {
  /** The time of the first event; Infinity if there is none. */
  start: number;
  isFromBeginning: boolean;
  /** Its messages, the oldest first, with their rows as far as they are stored. */
  messages: readonly { time: number; row?: LocalMessage }[];
}

interface Comparison {
  done: Promise<void>;
  /** False while it runs, or if the client lacked stored messages. */
  isConclusive: boolean;
  /** Events that have arrived since and are not stored yet. Later ones may be stored before them. */
  unstored: Set<string>;
}

export class StoredHistory {
  /** By room id. Every change of a room's gaps needs it: one that was recorded while a page is loaded would be lost. */
  readonly mutex = new KeyedMutex();
  private readonly comparisons = new Map<string, Comparison>();

  /** `clearedAt` returns the time up to which the user has cleared a room's history. */
  constructor(
    private readonly db: ChatDatabase,
    private readonly clearedAt: (roomId: string) => number,
  ) {}

  // which messages are missing

  private async allGaps(roomId: string): Promise<HistoryGap[]> {
    const stored = await this.db.syncState.get(gapsKey(roomId));
    return (stored?.value as HistoryGap[] | undefined) ?? WHOLE_HISTORY;
  }

  private async gapsOf(roomId: string): Promise<HistoryGap[]> {
    return (await this.allGaps(roomId)).filter(({ before }) => before > this.clearedAt(roomId));
  }

  /** The newest gap before a time, by default of the whole room. */
  async gapBefore(roomId: string, time = Infinity): Promise<HistoryGap | undefined> {
    return (await this.gapsOf(roomId)).find((gap) => !gap.token || isGapBefore(gap, time));
  }

  /** The oldest gap after a time. */
  async gapAfter(roomId: string, time: number): Promise<HistoryGap | undefined> {
    return (await this.gapsOf(roomId)).findLast((gap) => !isGapBefore(gap, time));
  }

  /** Also true as long as the room was not compared: there may be a gap that is not recorded. */
  async hasGapBetween(roomId: string, after: number, before: number): Promise<boolean> {
    if (!this.comparisons.get(roomId)?.isConclusive) return true;
    return (await this.gapsOf(roomId)).some((gap) => gap.after < before && gap.before > after);
  }

  /**
   * The longest time range without a gap around `time`, by default around the newest message. With `maySpanGaps`, it
   * extends over gaps in which hardly any message is missing (see `HistoryGap.believedAfter`).
   */
  async rangeAround(roomId: string, time = Infinity, maySpanGaps = false): Promise<ContiguousRange> {
    return rangeAround(await this.gapsOf(roomId), this.clearedAt(roomId), time, maySpanGaps);
  }

  /** No message is missing between a time and the returned one. */
  async completeUntil(roomId: string, time: number): Promise<number> {
    const wasRecorded = !this.mayHaveUnrecordedGap(roomId);
    const gaps = await this.gapsOf(roomId);
    const clearedAt = this.clearedAt(roomId);
    const { after, upTo } = rangeAround(gaps, clearedAt, time);
    if (after > Math.max(time, clearedAt)) return time;
    // the newest gap may reach up to the newest message as long as nothing in it was loaded
    const nextGap = gaps[0] && !gaps[0].token ? gaps[0].after : upTo;
    // Read only if needed: the room's row changes with each message, and live queries would run again each time. Asked twice,
    // since a comparison may have ended in the meantime.
    const isRecorded = wasRecorded && !this.mayHaveUnrecordedGap(roomId);
    const room = isRecorded ? undefined : await this.db.rooms.get(roomId);
    return Math.min(room?.joinedUpTo ?? Infinity, nextGap);
  }

  // comparison with the client's timeline

  /** Whether the room was compared, or is being compared, since the sync may last have skipped events. */
  isCompared(roomId: string): boolean {
    return this.comparisons.has(roomId);
  }

  /** `isCompared`, once a comparison that still runs has ended. */
  async wasCompared(roomId: string): Promise<boolean> {
    await this.comparisons.get(roomId)?.done.catch(() => {});
    return this.isCompared(roomId);
  }

  /** Runs `compare` unless the room is compared. `isCurrent` is false once it has to be compared again. */
  compareOnce(roomId: string, compare: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
    const known = this.comparisons.get(roomId);
    if (known) return known.done;
    const isCurrent = () => this.comparisons.get(roomId)?.done === done;
    const done = this.mutex.run(roomId, () => compare(isCurrent));
    this.comparisons.set(roomId, { done, isConclusive: false, unstored: new Set() });
    done.catch(() => isCurrent() && this.comparisons.delete(roomId));
    return done;
  }

  /** The sync may have skipped events, in one room or in all. */
  compareAgain(roomId?: string): void {
    if (roomId === undefined) this.comparisons.clear();
    else this.comparisons.delete(roomId);
  }

  /** Records a gap if one of the client's messages is not stored, or if its timeline does not overlap with the stored messages. */
  async recordGap(roomId: string, { start, isFromBeginning, messages }: ClientTimeline): Promise<void> {
    const clearedAt = this.clearedAt(roomId);
    const missing = messages.find(({ row }) => !row);
    const areTraced = await this.areTraced(roomId, clearedAt, messages);
    const range = { after: clearedAt, before: missing?.time };
    // read before the room's row: a message that is stored in between changes `joinedUpTo`
    const lastTimeOfOthers = await getLastTimeOfOthers(this.db, roomId, range);
    const { joinedUpTo = Infinity } = (await this.db.rooms.get(roomId)) ?? {};
    const knownUntil = areTraced ? Math.min(joinedUpTo, lastTimeOfOthers) : 0;
    const overlaps = isFromBeginning || start <= Math.max(knownUntil, clearedAt);
    if (!missing && overlaps) return;
    // Own messages are stored when they are sent, so they don't prove that nothing is missing before them. Neither do those that
    // an older version has stored. But as long as the timeline overlaps with them, only a few messages can be missing.
    const lastTime = await getLastSentTime(this.db, roomId, range);
    const believedUntil = areTraced ? Math.min(joinedUpTo, lastTime) : Infinity;
    const believed = start <= believedUntil ? await this.rangeAround(roomId, believedUntil, true) : undefined;
    await this.changeGaps(roomId, (gaps) => withGap(gaps, knownUntil, believed?.after));
  }

  /** Whether this version has stored the client's messages, and the last one before them. Own messages don't count. */
  private async areTraced(roomId: string, after: number, messages: ClientTimeline["messages"]): Promise<boolean> {
    const isOfOthers = (row?: LocalMessage) => !!row && row.senderId !== this.db.address;
    const before = inRoom(this.db, roomId, { after, before: messages[0]?.time }).reverse();
    const rows = [await before.filter(isOfOthers).first(), ...messages.map(({ row }) => row)];
    return rows.filter(isOfOthers).every((row) => row!.isTraced);
  }

  /** Whether others have written stored messages after `time`, the client's newest event, which may follow on an unrecorded gap. */
  async hasNewerThan(roomId: string, time: number): Promise<boolean> {
    const room = await this.db.rooms.get(roomId);
    return room?.joinedUpTo !== undefined && (await getLastTimeOfOthers(this.db, roomId)) > time;
  }

  /** All gaps are recorded now, and new events follow on the stored ones. `newestTime` is that of the client's newest event. */
  async endComparison(roomId: string, newestTime: number): Promise<void> {
    const comparison = this.comparisons.get(roomId)!;
    comparison.isConclusive = true;
    const room = await this.db.rooms.get(roomId);
    if (room?.joinedUpTo === undefined) return;
    if (comparison.unstored.size) return; // an event has arrived since, and may never be stored
    // another tab may have stored messages that this client has not received
    const lastTime = await getLastTimeOfOthers(this.db, roomId);
    if (lastTime <= newestTime) await this.db.rooms.update(roomId, { joinedUpTo: undefined });
  }

  // events of the sync

  /** Whether a gap may follow on the stored messages that is not recorded, even when the events `storing` are stored. */
  private mayHaveUnrecordedGap(roomId: string, storing: ReadonlySet<string> = new Set()): boolean {
    const { isConclusive, unstored = [] } = this.comparisons.get(roomId) ?? {};
    return !isConclusive || [...unstored].some((eventId) => !storing.has(eventId));
  }

  markReceived(roomId: string, eventId: string): void {
    this.comparisons.get(roomId)?.unstored.add(eventId);
  }

  /** The event is stored, or never will be. */
  markStored(roomId: string, eventId: string): void {
    this.comparisons.get(roomId)?.unstored.delete(eventId);
  }

  /**
   * Returns a change of the room's `joinedUpTo`, if it needs one: it is set when messages may be missing before those that are
   * being stored, and cleared once that is ruled out. `storing` has the ids of all these events, `added` of the new ones.
   */
  async findUnrecordedGap(
    { id, joinedUpTo, lastMessageEventId }: LocalRoom,
    newest: LocalMessage,
    storing: ReadonlySet<string>,
    added: ReadonlySet<string>,
  ): Promise<Pick<LocalRoom, "joinedUpTo"> | undefined> {
    if (this.mayHaveUnrecordedGap(id, storing)) {
      if (joinedUpTo !== undefined) return undefined;
      // no query for a room without a last message, since the first sync stores thousands of rooms
      return { joinedUpTo: lastMessageEventId ? await getLastTimeOfOthers(this.db, id, {}, added) : 0 };
    }
    // another tab may have stored messages that this one has not received yet
    const isNewestKnown = joinedUpTo !== undefined && storing.has(newest.eventId ?? "");
    return isNewestKnown ? { joinedUpTo: undefined } : undefined;
  }

  // pages of history

  /** The caller holds `mutex`. */
  async changeGaps(roomId: string, change: (gaps: HistoryGap[]) => HistoryGap[]): Promise<void> {
    await this.db.transaction("rw", this.db.syncState, async () => {
      const gaps = await this.allGaps(roomId);
      const value = change(gaps);
      if (value !== gaps) await this.db.syncState.put({ key: gapsKey(roomId), value });
    });
  }

  /** Messages may be missing between a time and the room's newest event. */
  async addGapAfter(roomId: string, time: number): Promise<void> {
    await this.changeGaps(roomId, (gaps) => withGap(gaps, time));
  }

  /** The server has withheld messages, which may be missing anywhere in the room. The stored ones stay visible. */
  async markIncomplete(roomId: string): Promise<void> {
    await this.mutex.run(roomId, async () => {
      const { after } = await this.rangeAround(roomId, Infinity, true);
      await this.changeGaps(roomId, (gaps) => withGap(gaps, 0, after));
    });
  }

  /** A page of the gap was loaded and stored. */
  async markPageLoaded(roomId: string, gap: HistoryGap, page: HistoryPage): Promise<void> {
    // the next event of the sync may not follow on this page
    const mayMissNewer = !page.forwards && gap.before === Infinity && !this.comparisons.get(roomId)?.isConclusive;
    await this.db.transaction("rw", this.db.syncState, this.db.rooms, async () => {
      await this.changeGaps(roomId, (gaps) => withoutPage(gaps, gap, page));
      if (mayMissNewer) await this.db.rooms.update(roomId, { joinedUpTo: Math.max(gap.after, ...page.times) });
    });
  }

  /** Messages were loaded and stored that may lie in the middle of a gap. */
  async markRangeLoaded(roomId: string, loaded: LoadedRange): Promise<void> {
    await this.changeGaps(roomId, (gaps) => withoutLoaded(gaps, loaded));
  }

  /** The server no longer accepts a pagination token of the gap. */
  async dropToken(roomId: string, gap: HistoryGap, forwards: boolean): Promise<void> {
    await this.changeGaps(roomId, (gaps) => withoutToken(gaps, gap, forwards));
  }
}
