/**
 * Makes sure that an action of the user is carried out exactly once, even if the page is closed at that moment. Each action is
 * first written to a log: a small database of its own, where the write does not have to wait for others. Another open page
 * replays the entries that a closed one has left, or the next page does at its start.
 */
import { Dexie, RangeSet, type Table } from "dexie";
import type { ChatDatabase } from "#entities/chat/db/index";
import { isDatabaseClosedError } from "#shared/lib/storage/closedDatabase";
import { sleep } from "#shared/lib/async/timeout";

type Action = (...args: any[]) => Promise<unknown>; // each has other arguments

interface Entry {
  /** Begins with the time, so that entries are replayed in order. */
  id: string;
  /** The key of the action in `Actions`. */
  name: string;
  args: unknown[];
}

/** An entry that is still there after this time was left by a closed page. */
const REPLAY_DELAY_MS = 1000;
/** The first actions of a page wait for the replay, but not longer than this. */
const MAX_REPLAY_MS = 4000;
/** The key in `syncState` for the ids of the last completed entries. */
const COMPLETED_KEY = "changes done";
const MAX_COMPLETED = 100;

export class WriteAheadLog<Actions extends Record<string, Action>> {
  private readonly entries: Table<Entry, string>;
  private readonly opening: Promise<Dexie>;
  private readonly pages: BroadcastChannel;
  private readonly running = new Set<Promise<void>>();
  private timer?: ReturnType<typeof setTimeout>;
  /** Entries of earlier pages come before the actions of this one. */
  private readonly replayed: Promise<void>;

  constructor(
    private readonly db: ChatDatabase,
    private readonly actions: Actions,
    private readonly onReplayed: () => Promise<unknown>,
  ) {
    const name = `merelin-chat-begun-${db.address}`;
    // `autoOpen` would create the database again after the account was deleted
    const database = new Dexie(name, { autoOpen: false, indexedDB, IDBKeyRange });
    database.version(1).stores({ notes: "id" });
    this.entries = database.table("notes");
    this.opening = database.open();
    this.pages = new BroadcastChannel(name);
    this.pages.onmessage = () => {
      clearTimeout(this.timer);
      this.timer = setTimeout(() => void this.replay(), REPLAY_DELAY_MS);
    };
    this.replayed = Promise.race([this.replay(), sleep(MAX_REPLAY_MS)]);
  }

  /** Rejects if the action fails. Resolves to undefined if another page has carried it out before. */
  run<Name extends keyof Actions & string>(
    name: Name,
    ...args: Parameters<Actions[Name]>
  ): Promise<Awaited<ReturnType<Actions[Name]>> | undefined> {
    const entry = { id: `${Date.now()} ${crypto.randomUUID()}`, name, args };
    const logging = this.write(entry).catch((error: unknown) => console.warn("[local-db] not logged:", name, error));
    const action = this.replayed.then(() => this.runOnce(entry)) as ReturnType<Actions[Name]>;
    const ended = Promise.allSettled([action, logging]).then(() => this.remove(entry));
    this.running.add(ended);
    void ended.then(() => this.running.delete(ended));
    return action as Promise<Awaited<ReturnType<Actions[Name]>>>;
  }

  private async write(entry: Entry): Promise<void> {
    const transaction = (await this.opening).backendDB().transaction("notes", "readwrite");
    const written = new Promise((resolve, reject) => {
      transaction.oncomplete = resolve;
      transaction.onabort = () => reject(transaction.error);
    });
    transaction.objectStore("notes").add(entry);
    transaction.commit(); // so that it is completed even if the page is closed now
    this.pages.postMessage(undefined);
    await written;
  }

  private async remove({ id }: Entry): Promise<void> {
    await this.entries.delete(id).catch(() => {}); // the entry is marked as completed
  }

  private runOnce({ id, name, args }: Entry): Promise<unknown> {
    const { syncState } = this.db;
    return this.db.changeMessages(async () => {
      const completed = ((await syncState.get(COMPLETED_KEY))?.value ?? []) as string[];
      if (completed.includes(id)) return undefined;
      await syncState.put({ key: COMPLETED_KEY, value: [...completed, id].slice(-MAX_COMPLETED) });
      return this.actions[name]?.(...args);
    });
  }

  /** Carries out the entries of closed pages. If one fails, the others are still tried. */
  private async replay(): Promise<void> {
    const report = (error: unknown) => {
      if (!isDatabaseClosedError(error)) console.warn("[local-db] action left for the next start:", error);
    };
    const entries = await this.opening.then(() => this.entries.toArray()).catch(report);
    if (!entries?.length) return;
    for (const entry of entries) await this.runOnce(entry).then(() => this.remove(entry), report);
    await this.onReplayed().catch(report);
    // a closed page may have stored changes without notifying live queries: runs them all again
    Dexie.on.storagemutated.fire({ all: new RangeSet(-Infinity, [[]]) });
  }

  /** Resolves once all running actions have ended. */
  async dispose(): Promise<void> {
    clearTimeout(this.timer);
    this.pages.close();
    await Promise.all(this.running);
    this.entries.db.close();
  }
}
