/** Collections of posts: loading them, and marking on the page what belongs to the one that is being edited. */
import type { Collection } from "#entities/platform/records/index";
import { asRecord } from "#entities/platform/nodeFields";
import type { hCollection } from "../../../display/index";
import { elementsOf, type Elements } from "../../../toolkit/selection";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";

interface Profile {
  contents: hCollection[];
}

type ListDone<T> = (list: T | null, error?: unknown, about?: { count?: number }) => void;

const POST = "share_common";
const MARK = "incollection";

export class Collections {
  readonly #platform: Platform;
  /** The one that is being edited. */
  current: Collection | null = null;
  clbks: { change?(collection: Collection): void } = {};
  /** The editor, while it is there. */
  wnd: { element?: Elements; type: "new" | "edit" } | null = null;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** The next user doesn't go on with it. */
  forget = (): void => {
    if (this.current) this.enableEditMode(null);
    this.wnd = null;
  };

  // ---- editing ----

  /** A new collection has one window, which comes back when it is asked for again. */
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

  #change(id: string, isIn: boolean): void {
    if (!this.current || !id) return;
    if (isIn) this.current.contentIds.set(id);
    else this.current.contentIds.remove(id);
    this.clbks.change?.(this.current);
    document.getElementById(id)?.classList.toggle(MARK, isIn);
  }

  /** Tells whether another collection is edited now, or none any more. */
  enableEditMode = (collection?: Collection | null, clbks: Collections["clbks"] = {}): true | undefined => {
    const before = this.current?.internalid;
    this.current = collection ?? null;
    this.clbks = clbks;
    document.documentElement.classList.toggle("editcollection", Boolean(collection));
    if (before === collection?.internalid) return undefined;
    for (const post of document.getElementsByClassName(POST))
      post.classList.toggle(MARK, Boolean(this.checkItemId(post.id)));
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

    /** `count` is how many were asked for. */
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
      done?: (answer: Profile | [], error?: unknown) => void,
      count = 100,
      rpc?: object,
    ): void =>
      callBack(this.#ofProfile(address, count, rpc), (answer, error) => {
        if (answer) return done?.(answer);
        console.warn("[corvel] collections not loaded:", error);
        done?.([], error);
      }),
  };

  async #ofProfile(address: string, count: number, rpc?: object): Promise<Profile> {
    const { currentBlock, app } = this.#platform;
    const { collection } = app.hsdk;
    const method = "getprofilecollections";
    const parameters = [currentBlock, "", count, "", [], [], [], [], [], "", address];
    const load = async (): Promise<{ contents?: { txid: string }[] }> => {
      const answer = await app.api.rpc(method, parameters, { rpc });
      return Array.isArray(answer) ? { contents: answer } : asRecord(answer);
    };
    const answer = await collection.request(load, { method, parameters });
    const waiting = collection.tempAdd([], ({ actor }) => actor === address);
    const own = new Set(waiting.map(({ txid }) => txid)); // a block may have them, or what they change
    const mined = collection.gets((answer.contents ?? []).map(({ txid }) => txid)).filter((one) => !!one);
    return { ...answer, contents: [...waiting, ...mined.filter(({ txid }) => !own.has(txid))] };
  }
}
