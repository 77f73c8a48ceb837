/** Records of one kind as the nodes gave them, by their id, with the answers that they came in. */
import { sleep } from "#shared/lib/async/timeout";
import type { Host } from "../corvel/host";

export interface Shown {
  _import(form: object): void;
}

interface Kind<T extends Shown> {
  /** In the queue. */
  type: string;
  make(): T;
  idOf(form: any): string | undefined;
  /** What the display class reads; nodes encode some texts. */
  clean?(form: any): object;
  /** Asks a node for those ids. */
  ask?(ids: string[]): Promise<unknown>;
  /** Told what has been cached: it may hold records of another kind. */
  cached?(forms: readonly any[]): void;
}

/** An answer counts as fresh for so long. */
const FRESH_MS = 30_000;
/** Ids asked for within this time go into one call. */
const BATCH_MS = 10;

export class Requests {
  readonly #answers = new Map<string, { answer: Promise<any>; until: number; isPending: boolean }>();

  /** Equal ones share an answer while it is fresh, or with `update` while it is on its way. A failure is forgotten at once. */
  request = <T>(load: () => Promise<T>, key: unknown, { update }: { update?: boolean } = {}): Promise<T> => {
    const name = JSON.stringify(key);
    const known = this.#answers.get(name);
    if (known && known.until > Date.now() && (!update || known.isPending)) return known.answer;
    for (const [other, { until }] of this.#answers) if (until <= Date.now()) this.#answers.delete(other);
    const asked = { answer: load(), until: Date.now() + FRESH_MS, isPending: true };
    this.#answers.set(name, asked);
    asked.answer.then(
      () => (asked.isPending = false),
      () => this.#answers.delete(name),
    );
    return asked.answer;
  };

  forgetAnswers = (): void => this.#answers.clear();
}

/** Lists of records come by themselves or as the `contents` of an answer. */
function listIn(answer: any): any[] {
  const list: unknown = Array.isArray(answer) ? answer : answer?.contents;
  return Array.isArray(list) ? list.filter(Boolean) : [];
}

export class Records<T extends Shown> {
  readonly #kind: Kind<T>;
  readonly #app: () => Host;
  readonly #records = new Map<string, T>();
  #reader = () => this.#app().user.address.value;
  readonly #requests = new Requests();
  #nextBatch?: { ids: Set<string>; loaded: Promise<void> };

  constructor(kind: Kind<T>, app: () => Host) {
    this.#kind = kind;
    this.#app = app;
  }

  get = (id?: string | null): T | undefined => (id ? this.#records.get(id) : undefined);
  gets = (ids: readonly string[]): (T | undefined)[] => ids.map(this.get);
  findlocal = (test: (record: T) => boolean): T | undefined => [...this.#records.values()].find(test);

  /** As the node's answer is, with its records cached. */
  request = async <A>(load: () => Promise<A>, key: unknown, _kind?: string): Promise<A> => {
    const reader = this.#reader();
    const answer = await this.#requests.request(load, key);
    if (reader === this.#reader()) this.insertFromResponse(listIn(answer)); // it may hold his ratings
    return answer;
  };
  load = async (ids: string | readonly string[], reload = false): Promise<void> => {
    const wanted = [...new Set([ids].flat())].filter((id) => id && (reload || !this.#records.has(id)));
    if (!wanted.length || !this.#kind.ask) return;
    const batch = (this.#nextBatch ??= this.#startBatch(this.#kind.ask));
    for (const id of wanted) batch.ids.add(id);
    await batch.loaded;
  };

  #startBatch(ask: (ids: string[]) => Promise<unknown>) {
    const ids = new Set<string>();
    const load = async () => {
      await sleep(BATCH_MS);
      this.#nextBatch = undefined;
      const reader = this.#reader();
      const answer = await ask([...ids]);
      if (reader !== this.#reader()) return;
      for (const id of ids) this.drop(id); // some may be deleted since
      this.insertFromResponse(listIn(answer));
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
    this.#kind.cached?.(forms);
  };

  /** What views have exported, whose texts are plain already. */
  insertFromResponseSmall = (forms: object | readonly object[]): void => {
    const list = [forms].flat();
    for (const form of list) {
      const id = this.#kind.idOf(form);
      if (!id) continue;
      const record = this.#kind.make();
      record._import(form);
      this.#records.set(id, record);
    }
    this.#kind.cached?.(list);
  };

  /** The list, and what the signed-in user has on its way to the chain. */
  tempAdd = (list: readonly T[], test: (record: any) => boolean = () => true): T[] => {
    const { Actions, user } = this.#app();
    const account = Actions.getAccounts()[user.address.value ?? ""];
    const waiting = (account?.getTempActions(this.#kind.type) ?? []).filter(test) as T[];
    return [...waiting.toReversed(), ...list];
  };

  forget = (): void => {
    this.#records.clear();
    this.forgetAnswers();
  };
  /** The records stay, but their lists are asked for again. */
  forgetAnswers = (): void => this.#requests.forgetAnswers();
  drop = (id: string): void => void this.#records.delete(id);
}
