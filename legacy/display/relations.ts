import { makeid } from "#entities/platform/lib/random";
import { removeEqual } from "#entities/platform/lib/matching";

/** A follower, or a followed or blocked account. The nodes spell the field "adddress". */
export type Related = string | { adddress?: string; address?: string };

/** Loads the accounts of a relation. */
export type Load = (address: string, relation: string) => Promise<Related[] | null | undefined>;

type Listener = (relation: string, list: Related[]) => void;

const COUNTERS: Record<string, "subscribes_count" | "subscribers_count" | "blockings_count"> = {
  subscribes: "subscribes_count",
  subscribers: "subscribers_count",
  blocking: "blockings_count",
};

const addressOf = (entry: Related) => (typeof entry === "string" ? entry : entry.adddress || entry.address);

/** An account's relations to others. Nodes always send their numbers; the lists are loaded on demand. */
export class Relations {
  /** Identifies this object among its clones. */
  readonly objectid = makeid();
  address = "";

  subscribes: Related[] = [];
  subscribers: Related[] = [];
  blocking: Related[] = [];
  /** Whether the list of that name is complete. */
  subscribes_loaded = false;
  subscribers_loaded = false;
  blocking_loaded = false;
  subscribes_count = 0;
  subscribers_count = 0;
  blockings_count = 0;

  /** Called for each list that is loaded. */
  relclbks: Record<string, Listener> = {};
  readonly #loading = new Map<string, Promise<Related[] | null>>();

  #property = (name: string): any => (this as unknown as Record<string, unknown>)[name];

  relation(address: string, relation = "subscribes"): Related | undefined {
    return this.#property(relation)?.find((entry: Related) => addressOf(entry) === address);
  }

  addRelation(entry: Related, relation = "subscribes"): void {
    const counter = COUNTERS[relation];
    if (counter) this[counter]++;
    const list = this.#property(relation);
    if (!list) return;
    removeEqual(list, entry);
    list.push(entry);
  }

  removeRelation(entry: Related, relation = "subscribes"): void {
    const counter = COUNTERS[relation];
    if (counter && this[counter]) this[counter]--;
    removeEqual(this.#property(relation) ?? [], entry);
  }

  /** Returns null on errors, and undefined if the list was loaded before. */
  async loadRelation(relation: string, load: Load): Promise<Related[] | null | undefined> {
    if (this.#property(`${relation}_loaded`)) return undefined;
    const running = this.#loading.get(relation);
    if (running) return running;
    const request = async () => (await load(this.address, relation)) || null;
    const pending = request().catch((error) => {
      console.error(`[profile] ${relation} not loaded:`, error);
      return null;
    });
    const list = await this.#storeWhenLoaded(pending, relation);
    if (list) this.#notify(relation, list);
    return list;
  }

  async loadRelations(relations: string[], load: Load): Promise<void> {
    await Promise.all(relations.map((relation) => this.loadRelation(relation, load)));
  }

  /** Uses a request that is already running. */
  setLoadingRelations(pending: Promise<Related[] | null>, relation: string): void {
    void this.#storeWhenLoaded(pending, relation);
  }

  async #storeWhenLoaded(pending: Promise<Related[] | null>, relation: string): Promise<Related[] | null> {
    this.#loading.set(relation, pending);
    const list = await pending;
    this.#loading.delete(relation);
    if (list) this.#store(relation, list);
    return list;
  }

  #store(relation: string, list: Related[]): void {
    Object.assign(this, { [relation]: list, [`${relation}_loaded`]: true });
  }

  #notify(relation: string, list: Related[]): void {
    for (const listener of Object.values(this.relclbks)) listener(relation, list);
  }

  /** The copy shares running requests, and passes on the lists that it loads. */
  protected share(copy: Relations): void {
    for (const [relation, pending] of this.#loading) copy.setLoadingRelations(pending, relation);
    copy.relclbks[this.objectid] = (relation, list) => {
      this.#store(relation, list);
      this.#notify(relation, list);
    };
  }
}
