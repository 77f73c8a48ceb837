/** Searches of posts, videos, tags and people. What was found stays, page by page, for whoever pages back. */
import { asRecord } from "#entities/platform/nodeFields";
import type { hUserInfo } from "../../../display/index";
import type { Platform } from "../../platform";

interface Found {
  data: unknown[];
  [field: string]: unknown;
}
type Answer = Record<string, Found | undefined>;
type Done = (found: object, block?: number | null) => void;

/** Of tables whose names may be anything that people type. */
const table = <T>(): Record<string, T> => Object.create(null);
/** By type, text, author and height of the chain. */
type Cache = Record<string, Record<string, Record<string, Record<string, Found>>>>;
const TYPES = ["all", "fs", "posts", "users", "tags"];
const empty = (): Cache => Object.assign(table() as Cache, Object.fromEntries(TYPES.map((type) => [type, table()])));

/** Stands for any author. */
const ANYBODY = "halvora";
const PAGE_SIZE = 10;

const cleaned = (text: string): string => text.replace(/[^\p{L}\p{M}\p{N}# _]/gu, "").trim();

export class Search {
  readonly #platform: Platform;
  storage = empty();

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  clear = (): void => void (this.storage = empty());
  forget = (): void => this.clear();

  get = (
    text: string,
    type = "fs",
    start?: number,
    count?: number,
    block: number | null = this.#platform.currentBlock,
    done?: Done,
    author?: string | null,
    isCacheWanted?: boolean,
  ): void => {
    const query = cleaned(text);
    const known = isCacheWanted && type !== "fs" && this.getcached(query, block, type, start, count, author);
    if (known) return done?.(known, block);
    if (!query) return done?.({});
    const parameters = [query, type, block, start || 0, count || PAGE_SIZE];
    if (author && author !== ANYBODY) parameters.push(author);
    const { storage } = this; // another one once somebody else is here
    const keep = (kind: string, found: Found) =>
      storage === this.storage && this.add(query, block, kind, found, start, count, author);
    const work = type === "users" ? this.#people(parameters, keep) : this.#contents(type, parameters, keep);
    void work.then(
      (found) => done?.(found, block),
      (error: unknown) => {
        console.error("[corvel] search:", error);
        done?.({});
      },
    );
  };

  async #people(parameters: unknown[], keep: (kind: string, found: Found) => unknown): Promise<Found> {
    const { api, hsdk } = this.#platform.app;
    const answer: unknown = await hsdk.searchUsers.request(() => api.rpc("searchusers", parameters), parameters);
    const addresses = (Array.isArray(answer) ? answer : []).map(({ address }) => address as string);
    await hsdk.userInfo.load(addresses, true);
    const people = addresses.map(hsdk.userInfo.get).filter((person): person is hUserInfo => Boolean(person?.name));
    keep("users", { data: people });
    return { data: people };
  }

  async #contents(type: string, parameters: unknown[], keep: (kind: string, found: Found) => unknown): Promise<object> {
    const { api, hsdk } = this.#platform.app;
    const ask = async () => asRecord(await api.rpc("search", parameters, {})) as Answer;
    const answer = await hsdk.search.request(ask, parameters);
    if (type === "fs") return answer;
    if (type === "all") {
      for (const [kind, found] of Object.entries(answer)) if (found) keep(kind, found);
      return answer;
    }
    const found = answer[type === "videos" ? "posts" : type] ?? { data: [] };
    keep(type, found);
    return found;
  }

  getcached = (
    query: string,
    block: number | null,
    type: string,
    start = 0,
    count = PAGE_SIZE,
    author?: string | null,
  ): { data: unknown[] } | undefined => {
    const found = this.storage[type]?.[query]?.[author || ANYBODY]?.[String(block)];
    const data = found?.data.slice(start, start + count).filter(Boolean);
    return data?.length ? { data } : undefined;
  };

  /** Keeps a page in its place. */
  add = (
    query: string,
    block: number | null,
    type: string,
    found: Found,
    start = 0,
    count?: number,
    author?: string | null,
  ): void => {
    const authors = ((this.storage[type] ??= table())[query] ??= table());
    const known = ((authors[author || ANYBODY] ??= table())[String(block)] ??= { ...found, data: [] });
    const items = Array.isArray(found.data) ? found.data.slice(0, count) : [];
    items.forEach((item, i) => item && (known.data[start + i] = item));
  };

  /** Pages call it before they ask. There is nothing to prepare. */
  preview = (): void => {};
}
