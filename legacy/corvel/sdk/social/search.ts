/** Searches for posts, videos, tags and users. Result pages are cached for going back. */
import { asRecord } from "#entities/platform/nodeFields";
import type { hUserInfo } from "../../../display/index";
import type { Platform } from "../../platform";

interface Found {
  data: unknown[];
  [field: string]: unknown;
}
type Answer = Record<string, Found | undefined>;
type Done = (found: object, block?: number | null) => void;

/** Without a prototype, since the keys may be any text. */
const table = <T>(): Record<string, T> => Object.create(null);
/** Type → text → author → height of the chain. */
type Cache = Record<string, Record<string, Record<string, Record<string, Found>>>>;
const TYPES = ["all", "fs", "posts", "users", "tags"];
const empty = (): Cache => Object.assign(table() as Cache, Object.fromEntries(TYPES.map((type) => [type, table()])));

/** The cache key for a search without an author. */
const ANY_AUTHOR = "halvora";
const PAGE_SIZE = 10;

const removeSpecialCharacters = (text: string): string => text.replace(/[^\p{L}\p{M}\p{N}# _]/gu, "").trim();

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
    useCache?: boolean,
  ): void => {
    const query = removeSpecialCharacters(text);
    const cached = useCache && type !== "fs" && this.getcached(query, block, type, start, count, author);
    if (cached) return done?.(cached, block);
    if (!query) return done?.({});
    const parameters = [query, type, block, start || 0, count || PAGE_SIZE];
    if (author && author !== ANY_AUTHOR) parameters.push(author);
    const { storage } = this; // replaced at a sign-out
    const store = (kind: string, found: Found) =>
      storage === this.storage && this.add(query, block, kind, found, start, count, author);
    const search =
      type === "users" ? this.#searchUsers(parameters, store) : this.#searchContents(type, parameters, store);
    void search.then(
      (found) => done?.(found, block),
      (error: unknown) => {
        console.error("[corvel] search:", error);
        done?.({});
      },
    );
  };

  async #searchUsers(parameters: unknown[], store: (kind: string, found: Found) => unknown): Promise<Found> {
    const { api, hsdk } = this.#platform.app;
    const answer: unknown = await hsdk.searchUsers.request(() => api.rpc("searchusers", parameters), parameters);
    const addresses = (Array.isArray(answer) ? answer : []).map(({ address }) => address as string);
    await hsdk.userInfo.load(addresses, true);
    const people = addresses.map(hsdk.userInfo.get).filter((person): person is hUserInfo => Boolean(person?.name));
    store("users", { data: people });
    return { data: people };
  }

  async #searchContents(
    type: string,
    parameters: unknown[],
    store: (kind: string, found: Found) => unknown,
  ): Promise<object> {
    const { api, hsdk } = this.#platform.app;
    const found = await hsdk.search.request(() => api.rpc("search", parameters, {}), parameters);
    if (type === "fs") return found as object; // pages get it in any form
    const answer = asRecord(found) as Answer;
    if (type === "all") {
      for (const [kind, part] of Object.entries(answer)) if (part) store(kind, part);
      return answer;
    }
    const part = answer[type === "videos" ? "posts" : type] ?? { data: [] };
    store(type, part);
    return part;
  }

  getcached = (
    query: string,
    block: number | null,
    type: string,
    start = 0,
    count = PAGE_SIZE,
    author?: string | null,
  ): { data: unknown[] } | undefined => {
    const found = this.storage[type]?.[query]?.[author || ANY_AUTHOR]?.[String(block)];
    const data = found?.data.slice(start, start + count).filter(Boolean);
    return data?.length ? { data } : undefined;
  };

  /** Adds a page to the cached list, at its position. */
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
    const cached = ((authors[author || ANY_AUTHOR] ??= table())[String(block)] ??= { ...found, data: [] });
    const items = Array.isArray(found.data) ? found.data.slice(0, count) : [];
    for (const [i, item] of items.entries()) if (item) cached.data[start + i] = item;
  };

  /** Pages call this before a search. Nothing needs to be prepared. */
  preview = (): void => {};
}
