/** Loads collections of posts, and marks the posts on the page that belong to the collection in the editor. */
import type { Collection } from "#entities/platform/records/index";
import { asRecord } from "#entities/platform/nodeFields";
import type { hCollection } from "../../../display/index";
import { elementsOf, type Elements } from "../../../toolkit/selection";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";

interface CollectionList {
  contents: hCollection[];
}

type ListDone<T> = (list: T | null, error?: unknown, about?: { count?: number }) => void;

const POST_CLASS = "share_common";
const SELECTED_CLASS = "incollection";

export class Collections {
  readonly #platform: Platform;
  /** The collection in the editor. */
  current: Collection | null = null;
  clbks: { change?(collection: Collection): void } = {};
  /** The editor's window. */
  wnd: { element?: Elements; type: "new" | "edit" } | null = null;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Ends editing, so that the next account doesn't continue it. */
  forget = (): void => {
    if (this.current) this.enableEditMode(null);
    this.wnd = null;
  };

  // ---- editing ----

  /** A hidden window for a new collection is shown again instead of opening another one. */
  opennewcollectionwindow = (collection?: Collection | hCollection | null): void => {
    const type = collection ? "edit" : "new";
    if (type === "new" && this.wnd?.type === "new") {
      for (const element of elementsOf(this.wnd.element)) element.style.removeProperty("display");
      return;
    }
    this.wnd = null;
    this.#platform.app.nav.api.load({
      open: true,
      id: "newcollection",
      inWnd: true,
      essenseData: { collection },
      clbk: (data, component) => (this.wnd = { element: component?.el ?? data, type }),
    });
  };
  unregisternewcollectionwindow = (): void => void (this.wnd = null);

  addItem = (id: string): void => this.#change(id, true);
  removeItem = (id: string): void => this.#change(id, false);

  #change(id: string, isAdded: boolean): void {
    if (!this.current || !id) return;
    if (isAdded) this.current.contentIds.set(id);
    else this.current.contentIds.remove(id);
    this.clbks.change?.(this.current);
    document.getElementById(id)?.classList.toggle(SELECTED_CLASS, isAdded);
  }

  /** Without a collection, ends editing. Returns true unless the same collection was in the editor before. */
  enableEditMode = (collection?: Collection | null, clbks: Collections["clbks"] = {}): true | undefined => {
    const previousId = this.current?.internalid;
    this.current = collection ?? null;
    this.clbks = clbks;
    document.documentElement.classList.toggle("editcollection", Boolean(collection));
    if (previousId === collection?.internalid) return undefined;
    for (const post of document.getElementsByClassName(POST_CLASS))
      post.classList.toggle(SELECTED_CLASS, Boolean(this.checkItemId(post.id)));
    return true;
  };

  checkItemId = (id: string): string | false | undefined =>
    this.current ? this.current.contentIds.v.find((other) => other === id) : false;

  // ---- loading ----

  readonly load = {
    byid: (txid: string, done?: Done<hCollection>, isReload?: boolean): void =>
      this.load.byids(
        [txid],
        (found, error) => {
          if (found?.length) done?.(found[0]);
          else done?.(null, error ?? "collectionNotFound");
        },
        isReload,
      ),

    /** `count` is the number of requested collections. */
    byids: (txids: string[], done?: ListDone<hCollection[]>, isReload?: boolean): void => {
      const { collection } = this.#platform.app.hsdk;
      const found = () => collection.gets(txids).filter((one) => !!one);
      void collection.load(txids, isReload).then(
        () => done?.(found(), null, { count: txids.length }),
        (error: unknown) => done?.(null, error, {}),
      );
    },

    profile: (
      address: string,
      done?: (answer: CollectionList | [], error?: unknown) => void,
      count = 100,
      rpc?: object,
    ): void =>
      callBack(this.#loadOfAuthor(address, count, rpc), (answer, error) => {
        if (answer) return done?.(answer);
        console.warn("[corvel] collections not loaded:", error);
        done?.([], error);
      }),
  };

  async #loadOfAuthor(address: string, count: number, rpc?: object): Promise<CollectionList> {
    const { currentBlock, app } = this.#platform;
    const { collection } = app.hsdk;
    const method = "getprofilecollections";
    const parameters = [currentBlock, "", count, "", [], [], [], [], [], "", address];
    const load = async (): Promise<{ contents?: { txid: string }[] }> => {
      const answer = await app.api.rpc(method, parameters, { rpc });
      return Array.isArray(answer) ? { contents: answer } : asRecord(answer);
    };
    const answer = await collection.request(load, { method, parameters });
    const pending = collection.tempAdd([], ({ actor }) => actor === address);
    const pendingIds = new Set(pending.map(({ txid }) => txid)); // they may be mined already, or edit a mined one
    const mined = collection.gets((answer.contents ?? []).map(({ txid }) => txid)).filter((one) => !!one);
    return { ...answer, contents: [...pending, ...mined.filter(({ txid }) => !pendingIds.has(txid))] };
  }
}
