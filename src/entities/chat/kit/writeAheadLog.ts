/**
 * What a person does happens, and once, even if the page goes away at that moment. It is noted first, in a small database that
 * no other work keeps busy. What a page has left there, another open one does a moment later, or the next one at its start.
 */
import { Dexie, RangeSet, type Table } from "dexie";
import type { ChatDatabase } from "#entities/chat/db/index";
import { isDatabaseClosedError } from "#shared/lib/storage/closedDatabase";
import { sleep } from "#shared/lib/async/timeout";

type Change = (...args: any[]) => Promise<unknown>; // each has its own

interface Note {
  /** Begins with its time. */
  id: string;
  name: string;
  args: unknown[];
}

/** A page that still lives is done by then. */
const PATIENCE_MS = 1000;
const DONE = "changes done";
const MAX_DONE = 100;

export class WriteAheadLog<Changes extends Record<string, Change>> {
  private readonly notes: Table<Note, string>;
  private readonly opening: Promise<Dexie>;
  private readonly pages: BroadcastChannel;
  private readonly running = new Set<Promise<void>>();
  private timer?: ReturnType<typeof setTimeout>;
  /** What earlier pages had begun comes before what this one does. */
  private readonly leftDone: Promise<void>;

  constructor(
    private readonly db: ChatDatabase,
    private readonly changes: Changes,
    private readonly onTakenOver: () => Promise<unknown>,
  ) {
    const name = `merelin-chat-begun-${db.address}`;
    const database = new Dexie(name, { autoOpen: false, indexedDB, IDBKeyRange }); // it may be deleted with its account
    database.version(1).stores({ notes: "id" });
    this.notes = database.table("notes");
    this.opening = database.open();
    this.pages = new BroadcastChannel(name);
    this.pages.onmessage = () => {
      clearTimeout(this.timer);
      this.timer = setTimeout(() => void this.finish(), PATIENCE_MS);
    };
    this.leftDone = Promise.race([this.finish(), sleep(PATIENCE_MS)]);
  }

  /** Throws when it can't be stored. Gives nothing where another page was faster. */
  do<Name extends keyof Changes & string>(
    name: Name,
    ...args: Parameters<Changes[Name]>
  ): Promise<Awaited<ReturnType<Changes[Name]>> | undefined> {
    const note = { id: `${Date.now()} ${crypto.randomUUID()}`, name, args };
    const noting = this.write(note).catch((error: unknown) =>
      console.warn("[local-db] done without a note:", name, error),
    );
    const doing = this.leftDone.then(() => this.once(note)) as ReturnType<Changes[Name]>;
    const settling = Promise.allSettled([doing, noting]).then(() => this.forget(note));
    this.running.add(settling);
    void settling.then(() => this.running.delete(settling));
    return doing as Promise<Awaited<ReturnType<Changes[Name]>>>;
  }

  private async write(note: Note): Promise<void> {
    const transaction = (await this.opening).backendDB().transaction("notes", "readwrite");
    const written = new Promise((resolve, reject) => {
      transaction.oncomplete = resolve;
      transaction.onabort = () => reject(transaction.error);
    });
    transaction.objectStore("notes").add(note);
    transaction.commit(); // else it would still need the page
    this.pages.postMessage(undefined);
    await written;
  }

  private async forget({ id }: Note): Promise<void> {
    await this.notes.delete(id).catch(() => {}); // it is known to be done
  }

  private once({ id, name, args }: Note): Promise<unknown> {
    const { syncState } = this.db;
    return this.db.changeMessages(async () => {
      const done = ((await syncState.get(DONE))?.value ?? []) as string[];
      if (done.includes(id)) return undefined;
      await syncState.put({ key: DONE, value: [...done, id].slice(-MAX_DONE) });
      return this.changes[name]?.(...args);
    });
  }

  /** What pages that went away have left. One that can't be done now keeps no other back. */
  private async finish(): Promise<void> {
    const leave = (error: unknown) => {
      if (!isDatabaseClosedError(error)) console.warn("[local-db] left for the next start:", error);
    };
    const notes = await this.opening.then(() => this.notes.toArray()).catch(leave);
    if (!notes?.length) return;
    for (const note of notes) await this.once(note).then(() => this.forget(note), leave);
    await this.onTakenOver().catch(leave);
    // what a page has stored as it went away, it could tell no live query of
    Dexie.on.storagemutated.fire({ all: new RangeSet(-Infinity, [[]]) });
  }

  /** What was begun is done before. */
  async dispose(): Promise<void> {
    clearTimeout(this.timer);
    this.pages.close();
    await Promise.all(this.running);
    this.notes.db.close();
  }
}
