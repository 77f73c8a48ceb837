/** Caches records of one kind by id, and the answers of requests for them. */
import { sleep } from "#shared/lib/async/timeout";
import type { Host } from "../corvel/host";

export interface Displayed {
  _import(form: object): void;
}

interface Kind<T extends Displayed> {
  /** The name of this kind in the action queue. */
  type: string;
  make(): T;
  idOf(form: any): string | undefined;
  /** Decodes a record for the display class. */
  clean?(form: any): object;
  /** Loads records by their ids. */
  fetch?(ids: string[]): Promise<unknown>;
  /** Called after records were cached. They may contain records of another kind. */
  onCached?(forms: readonly any[]): void;
}

const CACHE_MS = 30_000;
/** Ids that are requested within this time are loaded with one request. */
const BATCH_MS = 10;

export class Requests {
  readonly #answers = new Map<string, { answer: Promise<any>; until: number; isPending: boolean }>();

  /** Equal requests share an answer until it expires, or with `update` only while it is loading. Errors are not cached. */
  request = <T>(load: () => Promise<T>, key: unknown, { update }: { update?: boolean } = {}): Promise<T> => {
    const name = JSON.stringify(key);
    const cached = this.#answers.get(name);
    if (cached && cached.until > Date.now() && (!update || cached.isPending)) return cached.answer;
    for (const [other, { until }] of this.#answers) if (until <= Date.now()) this.#answers.delete(other);
    const entry = { answer: load(), until: Date.now() + CACHE_MS, isPending: true };
    this.#answers.set(name, entry);
    entry.answer.then(
      () => (entry.isPending = false),
      () => this.#answers.delete(name),
    );
    return entry.answer;
  };

  forgetAnswers = (): void => this.#answers.clear();
}

/** Nodes send lists of records either directly or in `contents`. */
function recordsIn(answer: any): any[] {
  const list: unknown = Array.isArray(answer) ? answer : answer?.contents;
  return Array.isArray(list) ? list.filter(Boolean) : [];
}

export class Records<T extends Displayed> {
  readonly #kind: Kind<T>;
  readonly #app: () => Host;
  readonly #records = new Map<string, T>();
  #account = () => this.#app().user.address.value;
  readonly #requests = new Requests();
  #nextBatch?: { ids: Set<string>; loaded: Promise<void> };

  constructor(kind: Kind<T>, app: () => Host) {
    this.#kind = kind;
    this.#app = app;
  }

  get = (id?: string | null): T | undefined => (id ? this.#records.get(id) : undefined);
  gets = (ids: readonly string[]): (T | undefined)[] => ids.map(this.get);
  findlocal = (test: (record: T) => boolean): T | undefined => [...this.#records.values()].find(test);

  /** Returns the answer unchanged, and caches its records. */
  request = async <A>(load: () => Promise<A>, key: unknown, _kind?: string): Promise<A> => {
    const account = this.#account();
    const answer = await this.#requests.request(load, key);
    if (account === this.#account()) this.insertFromResponse(recordsIn(answer)); // it may contain the user's own ratings
    return answer;
  };
  load = async (ids: string | readonly string[], reload = false): Promise<void> => {
    const missing = [...new Set([ids].flat())].filter((id) => id && (reload || !this.#records.has(id)));
    if (!missing.length || !this.#kind.fetch) return;
    const batch = (this.#nextBatch ??= this.#startBatch(this.#kind.fetch));
    for (const id of missing) batch.ids.add(id);
    await batch.loaded;
  };

  #startBatch(fetch: (ids: string[]) => Promise<unknown>) {
    const ids = new Set<string>();
    const load = async () => {
      await sleep(BATCH_MS);
      this.#nextBatch = undefined;
      const account = this.#account();
      const answer = await fetch([...ids]);
      if (account !== this.#account()) return;
      for (const id of ids) this.drop(id); // removes records that were deleted since
      this.insertFromResponse(recordsIn(answer));
    };
    return { ids, loaded: load() };
  }

  cleanData = (forms: readonly object[]): T[] =>
    forms.map((form) => {
      const record = this.#kind.make();
      record._import(this.#kind.clean?.(form) ?? form);
      return record;
    });

  insertFromResponse = (forms: readonly object[]): void => {
    const records = this.cleanData(forms);
    forms.forEach((form, i) => {
      const id = this.#kind.idOf(form);
      if (id) this.#records.set(id, records[i]);
    });
    this.#kind.onCached?.(forms);
  };

  /** For exported records, whose texts are decoded already. */
  insertFromResponseSmall = (forms: object | readonly object[]): void => {
    const list = [forms].flat();
    for (const form of list) {
      const id = this.#kind.idOf(form);
      if (!id) continue;
      const record = this.#kind.make();
      record._import(form);
      this.#records.set(id, record);
    }
    this.#kind.onCached?.(list);
  };

  /** Adds the signed-in user's pending records. */
  tempAdd = (list: readonly T[], test: (record: any) => boolean = () => true): T[] => {
    const { Actions, user } = this.#app();
    const account = Actions.getAccounts()[user.address.value ?? ""];
    const pending = (account?.getTempActions(this.#kind.type) ?? []).filter(test) as T[];
    return [...pending.toReversed(), ...list];
  };

  forget = (): void => {
    this.#records.clear();
    this.forgetAnswers();
  };
  /** Keeps the records, but lists are requested again. */
  forgetAnswers = (): void => this.#requests.forgetAnswers();
  drop = (id: string): void => void this.#records.delete(id);
}
