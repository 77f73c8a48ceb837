import { makeid } from "#entities/platform/lib/random";
import { removeEqual } from "#entities/platform/lib/matching";

/** An account that somebody follows, is followed by, or blocks. The nodes write "adddress". */
export type Related = string | { adddress?: string; address?: string };

/** Gives the accounts of a relation, or nothing. */
export type Load = (address: string, relation: string) => Promise<Related[] | null | undefined>;

type Listener = (relation: string, list: Related[]) => void;

const COUNTERS: Record<string, "subscribes_count" | "subscribers_count" | "blockings_count"> = {
  subscribes: "subscribes_count",
  subscribers: "subscribers_count",
  blocking: "blockings_count",
};

const addressOf = (entry: Related) => (typeof entry === "string" ? entry : entry.adddress || entry.address);

/** Whom somebody follows and blocks, and who follows: counted by the nodes, listed on demand. */
export class Relations {
  /** Tells clones apart. */
  readonly objectid = makeid();
  address = "";

  subscribes: Related[] = [];
  subscribers: Related[] = [];
  blocking: Related[] = [];
  /** True once the list of that name is complete. */
  subscribes_loaded = false;
  subscribers_loaded = false;
  blocking_loaded = false;
  subscribes_count = 0;
  subscribers_count = 0;
  blockings_count = 0;

  /** Told of every list that is loaded. */
  relclbks: Record<string, Listener> = {};
  readonly #loading = new Map<string, Promise<Related[] | null>>();

  #member = (name: string): any => (this as unknown as Record<string, unknown>)[name]; // named by callers

  relation(address: string, relation = "subscribes"): Related | undefined {
    return this.#member(relation)?.find((entry: Related) => addressOf(entry) === address);
  }

  addRelation(entry: Related, relation = "subscribes"): void {
    const counter = COUNTERS[relation];
    if (counter) this[counter]++;
    const list = this.#member(relation);
    if (!list) return;
    removeEqual(list, entry);
    list.push(entry);
  }

  removeRelation(entry: Related, relation = "subscribes"): void {
    const counter = COUNTERS[relation];
    if (counter && this[counter]) this[counter]--;
    removeEqual(this.#member(relation) ?? [], entry);
  }

  /** Gives the list, null when there is none to be had, and nothing when it is here already. */
  async loadRelation(relation: string, load: Load): Promise<Related[] | null | undefined> {
    if (this.#member(`${relation}_loaded`)) return undefined;
    const running = this.#loading.get(relation);
    if (running) return running;
    const answer = async () => (await load(this.address, relation)) || null;
    const pending = answer().catch((error) => {
      console.error(`[profile] ${relation} not loaded:`, error);
      return null;
    });
    const list = await this.#follow(pending, relation);
    if (list) this.#tell(relation, list);
    return list;
  }

  async loadRelations(relations: string[], load: Load): Promise<void> {
    await Promise.all(relations.map((relation) => this.loadRelation(relation, load)));
  }

  /** Takes over a load that runs already. */
  setLoadingRelations(pending: Promise<Related[] | null>, relation: string): void {
    void this.#follow(pending, relation);
  }

  async #follow(pending: Promise<Related[] | null>, relation: string): Promise<Related[] | null> {
    this.#loading.set(relation, pending);
    const list = await pending;
    this.#loading.delete(relation);
    if (list) this.#keep(relation, list);
    return list;
  }

  #keep(relation: string, list: Related[]): void {
    Object.assign(this, { [relation]: list, [`${relation}_loaded`]: true });
  }

  #tell(relation: string, list: Related[]): void {
    for (const listener of Object.values(this.relclbks)) listener(relation, list);
  }

  /** The copy gets what is being loaded, and hands on what it loads itself. */
  protected share(copy: Relations): void {
    for (const [relation, pending] of this.#loading) copy.setLoadingRelations(pending, relation);
    copy.relclbks[this.objectid] = (relation, list) => {
      this.#keep(relation, list);
      this.#tell(relation, list);
    };
  }
}
