/**
 * The older client's SDK. It loads records from the nodes, caches them, and adds the signed-in user's pending changes. The
 * messenger has its own, smaller SDK.
 */
import { toUnits } from "#entities/platform/queue/coins";
import type { Action } from "#entities/platform/queue/index";
import type { Transaction } from "#entities/platform/records/index";
import { Profiles, type RawProfile } from "#entities/platform/sdk/profiles";
import { askTrusted } from "#entities/platform/node/quorum";
import { asRecord, asRecords, readAddress } from "#entities/platform/nodeFields";
import { ownRatings } from "#entities/platform/sdk/ratings";
import type { Host } from "../corvel/host";
import { hCollection, hComment, hSettings, hShare, hUserInfo } from "../display/index";
import { decodeComment, decodePost } from "./decoding";
import { nodeMethods } from "./nodeMethods";
import { Records, Requests } from "./records";

/** The user's reputation, and how much the user may still publish today. */
export interface UserState {
  address: string;
  reputation?: number;
  badges?: string[];
  trial?: boolean;
  user_reg_date?: number;
  post_unspent?: number;
  post_spent?: number;
  score_unspent?: number;
  score_spent?: number;
}

/** `time` is in seconds, `amount` in units of 10^-8 coin. */
export interface PaidAmount {
  time: number;
  amount: number;
  /** Set for the user's own pending payments once they are sent. */
  txid?: string;
}

/** The relations between accounts. */
type RelationName = "subscribes" | "subscribers" | "blocking";

export class hSDK {
  readonly #host: Host;
  readonly #profiles: Profiles;
  readonly #displayedProfiles = new Map<string, { raw: RawProfile; display: hUserInfo }>();
  readonly #states = new Map<string, UserState>();
  readonly #settings = new Map<string, hSettings>();
  readonly #names = new Map<string, string>();
  readonly #transactions = new Map<string, Record<string, any>>();
  readonly #postRatings = new Map<string, object[]>();

  constructor({ app }: { api?: unknown; app: Host; actions?: unknown }) {
    this.#host = app;
    this.#profiles = new Profiles(app.api, this.#me);
  }

  #rpc = (method: string, parameters?: unknown[]): Promise<unknown> => this.#host.api.rpc(method, parameters);
  #me = () => this.#host.user.address.value ?? "";
  #app = () => this.#host;

  readonly share = new Records<hShare>(
    {
      type: "share",
      make: () => new hShare(),
      idOf: ({ txid }) => txid,
      clean: decodePost,
      fetch: (ids) => this.#rpc(nodeMethods.posts, [ids]),
      onCached: (posts) => {
        this.comment.insertFromResponse(posts.flatMap(({ lastComment }) => (lastComment?.id ? lastComment : [])));
        this.showEdits();
      },
    },
    this.#app,
  );
  readonly comment = new Records<hComment>(
    {
      type: "comment",
      make: () => new hComment(),
      idOf: ({ id }) => id,
      clean: decodeComment,
      fetch: (ids) => this.#rpc(nodeMethods.comments, ["", "", this.#me(), ids]),
    },
    this.#app,
  );
  readonly collection = new Records<hCollection>(
    {
      type: "collection",
      make: () => new hCollection(),
      idOf: ({ txid }) => txid,
      clean: decodePost,
      fetch: (ids) => this.#rpc(nodeMethods.collections, [ids]),
    },
    this.#app,
  );
  readonly miniapp = new Requests();
  readonly tag = new Requests();
  readonly search = new Requests();
  readonly searchUsers = new Requests();
  readonly monetization = new Requests();

  readonly userInfo = {
    /** Combines all calls into one request. `light` has no effect, since the keys are always needed. */
    load: (addresses: string | string[], light = false, reload = false): Promise<void> =>
      this.#profiles.load([addresses].flat(), light, reload),
    /** Returns the same object until the profile changes. */
    get: (address?: string | null): hUserInfo | undefined => {
      if (!address) return undefined;
      const raw = this.#profiles.getRawProfile(address);
      const cached = this.#displayedProfiles.get(address);
      if (!raw || cached?.raw === raw) return cached?.display;
      const display = new hUserInfo();
      display._import(raw);
      display.address = address;
      this.#displayedProfiles.set(address, { raw, display });
      return display;
    },
    getRawProfile: (address: string): RawProfile | undefined => this.#profiles.getRawProfile(address),
    getmyoriginal: (): hUserInfo | undefined => this.userInfo.get(this.#me()),
    getmy: (): hUserInfo | undefined => this.userInfo.getmyoriginal()?.clone(),
    /** `clname` is the name for links. */
    getShortForm: (address: string): { address: string; name: string; clname: string; image: string } => {
      const { name = "", image = "" } = this.userInfo.get(address) ?? {};
      return { address, name, clname: name, image };
    },
    findlocal: (test: (profile: hUserInfo) => boolean): hUserInfo | undefined =>
      [...this.#displayedProfiles.values()].map(({ display }) => display).find(test),
    cleanData: (forms: readonly object[]): hUserInfo[] =>
      forms.map((form) => {
        const display = new hUserInfo();
        display._import(form);
        return display;
      }),
    /** Adds profiles that were part of another answer. They are used until the full ones are loaded. */
    insertFromResponseSmall: (forms: readonly RawProfile[]): void => {
      for (const raw of forms) {
        if (!raw.address || this.#profiles.getRawProfile(raw.address)) continue;
        const [display] = this.userInfo.cleanData([raw]);
        display.address = raw.address;
        this.#displayedProfiles.set(raw.address, { raw, display });
      }
    },
  };

  readonly userState = {
    load: async (addresses: string | string[], update = false): Promise<Record<string, UserState>> => {
      const all = [...new Set([addresses].flat())].filter(Boolean);
      await Promise.all(
        all.map(async (address) => {
          if (!update && this.#states.has(address)) return;
          const answer: unknown = await this.#rpc(nodeMethods.userState, [address]);
          const [state] = [answer].flat() as UserState[];
          if (state) this.#states.set(address, { ...state, address });
        }),
      );
      const known = all.filter((address) => this.#states.has(address));
      return Object.fromEntries(known.map((address) => [address, this.#states.get(address)!]));
    },
    get: (address: string): UserState | undefined => this.#states.get(address),
    getmy: (): UserState | undefined => this.#states.get(this.#me()),
  };

  readonly accSet = {
    load: async (address: string, reload = false): Promise<void> => {
      if (!reload && (this.#settings.has(address) || this.#pendingSettings(address))) return;
      const answer = await askTrusted(this.#host.api, nodeMethods.accountSettings, [address]);
      const [settings] = [answer].flat();
      const display = new hSettings();
      display._import(settings);
      display.address = address;
      if (!this.#pendingSettings(address)) this.#settings.set(address, display);
    },
    get: (address: string): hSettings | undefined => this.#pendingSettings(address) ?? this.#settings.get(address),
  };

  /** The signed-in user's settings that are not on the chain yet. */
  #pendingSettings(address: string): hSettings | undefined {
    const pending = address === this.#me() ? this.#pendingActions("accSet") : [];
    return pending.findLast(({ rejected, __action }) => !rejected || __action.rejectWait);
  }

  readonly nameAddress = {
    /** Returns undefined if the name is free. */
    load: async (name: string, reload = false): Promise<string | undefined> => {
      const key = name.toLowerCase();
      const cached = this.#names.get(key);
      if (cached && !reload) return cached;
      const owner = readAddress(await askTrusted(this.#host.api, nodeMethods.nameOwner, [name]));
      if (owner) this.#names.set(key, owner);
      else this.#names.delete(key);
      return owner || undefined;
    },
  };

  readonly transaction = {
    /** Rejects with the node's error code if the transaction is unknown. */
    load: async (id: string, update = false, options?: object): Promise<Record<string, any>> => {
      const cached = this.#transactions.get(id);
      if (cached?.height && !update) return cached; // without a height, it is not in a block and may change
      const found = asRecord(await this.#host.api.rpc(nodeMethods.transaction, [id, 1], options && { rpc: options }));
      this.#transactions.set(id, found);
      return found;
    },
    get: (id: string): Record<string, any> | undefined => this.#transactions.get(id),
  };

  readonly postScores = {
    load: async (postId: string, reload = false): Promise<object[]> => {
      const cached = this.#postRatings.get(postId);
      if (cached && !reload) return cached;
      const ratings = ([await this.#rpc(nodeMethods.postRatings, [postId])].flat() as object[]).filter(Boolean);
      this.#postRatings.set(postId, ratings);
      return ratings;
    },
    get: (postId: string): object[] | undefined => this.#postRatings.get(postId),
    /** Adds the user's own pending rating. */
    tempAdd: (ratings: readonly object[], postId: string): object[] => {
      const pending = this.#pendingActions("upvoteShare").filter(({ share }) => share.v === postId);
      const isOther = ({ address }: { address?: string }) => !pending.length || address !== this.#me();
      const own = pending.map(({ value, actor: address, temp, relay }) => ({
        posttxid: postId,
        address,
        value: value.v,
        temp,
        relay,
      }));
      return [...own, ...ratings.filter(isOther)];
    },
  };

  readonly myScore = {
    /** Loads the user's ratings of posts and comments by their ids, and sets `myVal` there. */
    load: async (postIds: string[], commentIds?: string[]): Promise<Record<string, { value: number }>> => {
      const me = this.#me();
      const own = await ownRatings(this.#host.api, this.#me(), postIds, commentIds);
      if (me !== this.#me()) return {};
      for (const [id, { value }] of Object.entries(own)) {
        const rated = this.share.get(id) ?? this.comment.get(id);
        if (rated) rated.myVal = Number(value);
      }
      return own;
    },
  };

  #pendingActions = (type: string): any[] => this.#host.Actions.getAccounts()[this.#me()]?.getTempActions(type) ?? [];

  /** Applies pending edits to the user's posts, so that another edit starts from them. */
  showEdits = (): void => {
    for (const edit of this.#pendingActions("share").filter(({ __action }) => __action.isOnItsWay)) {
      const { txid, caption, message, url, tags, images, settings, language, poll } = edit;
      Object.assign(this.share.get(txid) ?? {}, { caption, message, url, tags, images, settings, language, poll });
    }
  };

  readonly getfromtotransactions = Object.assign(new Requests(), {
    /** Adds pending payments. With `note`, only those that have this note. */
    tempAdd: (list: PaidAmount[], from: string, to: string, note?: string): PaidAmount[] => {
      if (from !== this.#me()) return list;
      const pending = this.#pendingActions("transaction") as (Transaction & { time: Date; __action: Action })[];
      const paid = pending
        .filter(({ message }) => !note || message.v === note)
        .flatMap(({ reciever, time, __action }) =>
          reciever.v
            .filter(({ address }) => address === to)
            .map(({ amount }) => ({
              time: Math.floor(time.getTime() / 1000),
              amount: toUnits(amount),
              txid: __action.transaction ?? __action.ttxid,
            })),
        );
      return [...paid, ...list];
    },
  });

  readonly subscribe = {
    tempAdd: <T>(list: readonly T[], test: (record: any) => boolean = () => true): T[] => [
      ...this.#pendingActions("subscribe").filter(test),
      ...list,
    ],
  };

  readonly jury = {
    getjuryassigned: async (address: string): Promise<any[]> =>
      asRecords(await this.#rpc(nodeMethods.juryCases, [address])),
    /** Removes cases for which the user's verdict is pending. */
    tempRemove: <T extends { id?: string }>(cases: readonly T[]): T[] => {
      const judged = this.#pendingActions("modVote").map(({ s2 }) => s2.v);
      return cases.filter(({ id }) => !judged.includes(id));
    },
    clear: (): void => {},
  };

  #relation(name: RelationName) {
    const lists = new Map<string, unknown[]>();
    return {
      lists,
      /** Loads the list from the full profile. */
      load: async (address: string, reload = false): Promise<unknown[]> => {
        const cached = lists.get(address);
        if (cached && !reload) return cached;
        await this.#profiles.load([address], false, reload);
        const { [name]: list } = (this.#profiles.getRawProfile(address) ?? {}) as Partial<
          Record<RelationName, unknown[]>
        >;
        lists.set(address, list ?? []);
        return list ?? [];
      },
      get: (address: string): unknown[] | undefined => lists.get(address),
    };
  }
  readonly subscribes = this.#relation("subscribes");
  readonly subscribers = this.#relation("subscribers");
  readonly blocking = this.#relation("blocking");

  readonly clear = {
    /** Clears the cache of a kind, or only one record of it. */
    all: (kind: string, id?: string): void => {
      const tables: Record<string, Map<string, unknown>> = {
        userState: this.#states,
        accSet: this.#settings,
        nameAddress: this.#names,
        transaction: this.#transactions,
        postScores: this.#postRatings,
        subscribes: this.subscribes.lists,
        subscribers: this.subscribers.lists,
        blocking: this.blocking.lists,
      };
      if (Object.hasOwn(tables, kind)) return void (id ? tables[kind].delete(id) : tables[kind].clear());
      if (kind === "userInfo") return this.#profiles.expire(id);
      if (kind !== "share" && kind !== "comment" && kind !== "collection") return;
      if (id) this[kind].drop(id);
      else this[kind].forget();
    },
  };

  /** Called for each new block, which may change the answers. */
  forgetAnswers = (): void => {
    for (const kind of Object.values(this)) if ("forgetAnswers" in kind) kind.forgetAnswers();
    this.#postRatings.clear();
  };

  /** Called at a sign-out. */
  clearStorageAndObjects = (): void => {
    this.#displayedProfiles.clear();
    for (const kind of [this.share, this.comment, this.collection]) kind.forget();
    this.forgetAnswers();
    for (const kind of ["userState", "accSet", "transaction", "subscribes", "subscribers", "blocking"])
      this.clear.all(kind);
    void this.#profiles.forget().catch((error: unknown) => console.warn("[hsdk]", error));
  };

  clearIdCacheAll = (): void => this.clear.all("nameAddress");
}
