/**
 * A paginated list, newest first, merged from the answers of all proxies. A single proxy could leave entries out, so
 * each is asked for its own pages, and the list has the entries of all of them. It is available after the first answer
 * and grows with the others.
 */
import { loadPlatform } from "#entities/platform/appInitializer";
import type { Api } from "#entities/platform/legacy";
import { withGracePeriod } from "#entities/platform/node/quorum";
import { asRecord, readNumber, type NodeRecord } from "#entities/platform/nodeFields";

/** What one proxy has returned so far. */
interface ProxyList {
  entries: Map<string, NodeRecord>;
  pages: number;
  hasMore: boolean;
}

interface ListRequest {
  method: string;
  /** Returns the parameters for the next page, given the number of pages so far and the id of the last entry. */
  parameters: (pages: number, lastId: string) => unknown[];
  /** Extracts the list from an answer. */
  read: (answer: unknown) => unknown;
}

const timeOf = ({ time, lastContent }: NodeRecord): number => readNumber(time ?? asRecord(lastContent).time);

export class MergedList {
  readonly #lists = new Map<string, ProxyList>();
  readonly #requests = new Map<string, Promise<boolean>>();
  /** The number of pages to fetch from each proxy. A slow one catches up later. */
  #targetPages = 0;

  constructor(
    private readonly idField: string,
    private readonly pageSize: number,
    /** Called after each answer, and awaited. */
    private readonly onUpdate: () => unknown,
  ) {}

  get hasMore(): boolean {
    const lists = [...this.#lists.values()];
    return !lists.length || lists.some(({ hasMore }) => hasMore);
  }

  /** During `onUpdate`: whether other proxies have yet to respond. */
  get isAwaitingOthers(): boolean {
    return this.#requests.size > 1;
  }

  /**
   * All entries, each with the versions that the proxies have returned. The order of every proxy is kept; an entry that only
   * later proxies have is inserted by its time.
   */
  get entries(): NodeRecord[][] {
    const order: NodeRecord[][] = [];
    const versions = new Map<string, NodeRecord[]>();
    for (const { entries } of this.#lists.values()) {
      let index = 0; // after the previous entry of the same proxy
      for (const [id, entry] of entries) {
        const known = versions.get(id);
        if (known) {
          known.push(entry);
          index = Math.max(index, order.indexOf(known, index) + 1);
        } else {
          while (index < order.length && timeOf(order[index][0]) > timeOf(entry)) index++;
          const added = [entry];
          versions.set(id, added);
          order.splice(index++, 0, added);
        }
      }
    }
    return order;
  }

  /** Entries that only one of several proxies returns. Empty until all have returned the same number of pages. */
  get unconfirmed(): NodeRecord[] {
    const lists = [...this.#lists.values()];
    const haveSamePages = new Set(lists.filter(({ hasMore }) => hasMore).map(({ pages }) => pages)).size < 2;
    return lists.length > 1 && haveSamePages ? this.entries.filter(({ length }) => length === 1).flat() : [];
  }

  /** Loads the next page. Resolves once a proxy has added an entry, or none is likely to. Rejects when all fail. */
  async load(request: ListRequest): Promise<void> {
    const api = await (await loadPlatform()).readyApi();
    this.#targetPages = 1 + Math.max(0, ...[...this.#lists.values()].map(({ pages }) => pages));
    const proxies = api.get.proxies().filter(({ id }) => this.#lists.get(id)?.hasMore ?? true);
    const requests = proxies.map(({ id }) => this.#load(api, id, request));
    const additions = requests.map(async (request) => (await request) || Promise.reject(new Error("nothing new")));
    const gracePeriod = Promise.any(requests).then(() =>
      Promise.allSettled(requests.map((one, i) => withGracePeriod(one, proxies[i]))),
    );
    await Promise.any([...additions, gracePeriod]).catch(() => requests[0]); // throws the reason
  }

  #load(api: Api, proxy: string, request: ListRequest): Promise<boolean> {
    const running = this.#requests.get(proxy);
    if (running) return running;
    const loading = this.#fetchPages(api, proxy, request)
      .finally(() => this.#requests.delete(proxy))
      .catch(async (error: unknown) => {
        if (this.#lists.size) await this.onUpdate(); // one less to wait for
        throw error;
      });
    this.#requests.set(proxy, loading);
    return loading;
  }

  /** Fetches pages up to the target. Returns whether one has an entry that no other proxy has returned. */
  async #fetchPages(api: Api, proxy: string, request: ListRequest): Promise<boolean> {
    const isNew = await this.#fetchPage(api, proxy, request);
    const { hasMore, pages } = this.#lists.get(proxy)!;
    return (hasMore && pages < this.#targetPages && (await this.#fetchPages(api, proxy, request))) || isNew;
  }

  async #fetchPage(api: Api, proxy: string, { method, parameters, read }: ListRequest): Promise<boolean> {
    const { entries, pages } = this.#lists.get(proxy) ?? { entries: new Map<string, NodeRecord>(), pages: 0 };
    const answer = await api.rpc(method, parameters(pages, [...entries.keys()].at(-1) ?? ""), { proxy });
    const list = read(answer);
    const page = (Array.isArray(list) ? list : []).slice(0, this.pageSize).map(asRecord);
    const idOf = (entry: NodeRecord) => String(entry[this.idField] ?? "");
    const added = page.filter((entry) => idOf(entry) && !entries.has(idOf(entry)));
    const isNew = added.some((entry) => [...this.#lists.values()].every((known) => !known.entries.has(idOf(entry))));
    for (const entry of added) entries.set(idOf(entry), entry);
    // a proxy that repeats a page has no more; otherwise it would be asked forever
    this.#lists.set(proxy, { entries, pages: pages + 1, hasMore: page.length === this.pageSize && added.length > 0 });
    await this.onUpdate();
    return isNew;
  }
}
