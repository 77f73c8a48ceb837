/**
 * A list that all proxies tell, newest first and page by page. One alone could leave out whatever it likes, so each is asked for its
 * own pages, and what any of them has told is in the list. The first answer shows at once; the others add to it when they come.
 */
import { loadPlatform } from "#entities/platform/appInitializer";
import type { Api } from "#entities/platform/legacy";
import { withGracePeriod } from "#entities/platform/node/quorum";
import { asRecord, readNumber, type NodeRecord } from "#entities/platform/nodeFields";

/** What one proxy has told. */
interface Told {
  entries: Map<string, NodeRecord>;
  pages: number;
  hasMore: boolean;
}

interface Question {
  method: string;
  /** For the next page: behind so many, and behind the entry with that id. */
  parameters: (pages: number, last: string) => unknown[];
  /** The list in an answer. */
  read: (answer: any) => unknown;
}

const timeOf = ({ time, lastContent }: NodeRecord): number => readNumber(time ?? asRecord(lastContent).time);

export class MergedList {
  readonly #told = new Map<string, Told>();
  readonly #asked = new Map<string, Promise<boolean>>();
  /** So many pages are wanted of each proxy: one that was late catches up. */
  #wanted = 0;

  constructor(
    private readonly idField: string,
    private readonly pageSize: number,
    /** Called with each answer, and waited for. */
    private readonly onNews: () => unknown,
  ) {}

  get hasMore(): boolean {
    const told = [...this.#told.values()];
    return !told.length || told.some(({ hasMore }) => hasMore);
  }

  /** Whether another proxy than the one that has just answered may still tell more. */
  get isAwaited(): boolean {
    return this.#asked.size > 1;
  }

  /** Each entry in the versions that the proxies tell. */
  get entries(): NodeRecord[][] {
    const order: NodeRecord[][] = [];
    const versions = new Map<string, NodeRecord[]>();
    for (const { entries } of this.#told.values()) {
      let place = 0; // behind the proxy's entry before
      for (const [id, entry] of entries) {
        const known = versions.get(id);
        if (known) {
          known.push(entry);
          place = Math.max(place, order.indexOf(known, place) + 1);
        } else {
          while (place < order.length && timeOf(order[place][0]) > timeOf(entry)) place++;
          const added = [entry];
          versions.set(id, added);
          order.splice(place++, 0, added);
        }
      }
    }
    return order;
  }

  /** Entries that only one of several proxies returns. Empty until all have returned the same number of pages. */
  get doubtful(): NodeRecord[] {
    const told = [...this.#told.values()];
    const isEven = new Set(told.filter(({ hasMore }) => hasMore).map(({ pages }) => pages)).size < 2;
    return told.length > 1 && isEven ? this.entries.filter(({ length }) => length === 1).flat() : [];
  }

  /** Ends as soon as one proxy has added something, or nobody is likely to. Fails when none could be asked. */
  async load(question: Question): Promise<void> {
    const api = await (await loadPlatform()).readyApi();
    this.#wanted = 1 + Math.max(0, ...[...this.#told.values()].map(({ pages }) => pages));
    const proxies = api.get.proxies().filter(({ id }) => this.#told.get(id)?.hasMore ?? true);
    const asked = proxies.map(({ id }) => this.#askOnce(api, id, question));
    const useful = asked.map(async (answer) => (await answer) || Promise.reject(new Error("nothing new")));
    const patience = Promise.any(asked).then(() =>
      Promise.allSettled(asked.map((one, i) => withGracePeriod(one, proxies[i]))),
    );
    await Promise.any([...useful, patience]).catch(() => asked[0]); // tells why
  }

  #askOnce(api: Api, proxy: string, question: Question): Promise<boolean> {
    const running = this.#asked.get(proxy);
    if (running) return running;
    const asked = this.#ask(api, proxy, question)
      .finally(() => this.#asked.delete(proxy))
      .catch(async (error: unknown) => {
        if (this.#told.size) await this.onNews(); // what the others have told waits for it no more
        throw error;
      });
    this.#asked.set(proxy, asked);
    return asked;
  }

  /** Whether the proxy has told something that no other has. */
  async #ask(api: Api, proxy: string, question: Question): Promise<boolean> {
    const isNew = await this.#askForPage(api, proxy, question);
    const { hasMore, pages } = this.#told.get(proxy)!;
    return (hasMore && pages < this.#wanted && (await this.#ask(api, proxy, question))) || isNew;
  }

  async #askForPage(api: Api, proxy: string, { method, parameters, read }: Question): Promise<boolean> {
    const { entries, pages } = this.#told.get(proxy) ?? { entries: new Map<string, NodeRecord>(), pages: 0 };
    const answer = await api.rpc(method, parameters(pages, [...entries.keys()].at(-1) ?? ""), { proxy });
    const list = read(answer);
    const page = (Array.isArray(list) ? list : []).slice(0, this.pageSize).map(asRecord);
    const idOf = (entry: NodeRecord) => String(entry[this.idField] ?? "");
    const added = page.filter((entry) => idOf(entry) && !entries.has(idOf(entry)));
    const isNew = added.some((entry) => [...this.#told.values()].every((told) => !told.entries.has(idOf(entry))));
    for (const entry of added) entries.set(idOf(entry), entry);
    // entries without an id count too, but one that repeats itself would be asked without end
    this.#told.set(proxy, { entries, pages: pages + 1, hasMore: page.length === this.pageSize && added.length > 0 });
    await this.onNews();
    return isNew;
  }
}
