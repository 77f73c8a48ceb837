/**
 * The older client's SDK: what the nodes know, by kind, kept for its pages, with what the signed-in user has on its way to the
 * chain. The messenger has a smaller one of its own.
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

/** The user's reputation, and what may still be published today. */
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

/** Seconds, and units of 10^-8 coin. */
export interface PaidAmount {
  time: number;
  amount: number;
  /** Of one that the user has on its way, once it has left. */
  txid?: string;
}

/** People of a relation, by address. */
type RelationName = "subscribes" | "subscribers" | "blocking";

export class hSDK {
  readonly #host: Host;
  readonly #profiles: Profiles;
  readonly #people = new Map<string, { raw: RawProfile; shown: hUserInfo }>();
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
      ask: (ids) => this.#rpc(nodeMethods.posts, [ids]),
      cached: (posts) => {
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
      ask: (ids) => this.#rpc(nodeMethods.comments, ["", "", this.#me(), ids]),
    },
    this.#app,
  );
  readonly collection = new Records<hCollection>(
    {
      type: "collection",
      make: () => new hCollection(),
      idOf: ({ txid }) => txid,
      clean: decodePost,
      ask: (ids) => this.#rpc(nodeMethods.collections, [ids]),
    },
    this.#app,
  );
  readonly miniapp = new Requests();
  readonly tag = new Requests();
  readonly search = new Requests();
  readonly searchUsers = new Requests();
  readonly monetization = new Requests();

  readonly userInfo = {
    /** All at once, whoever asks. `light` makes no difference: readers need the keys. */
    load: (addresses: string | string[], light = false, reload = false): Promise<void> =>
      this.#profiles.load([addresses].flat(), light, reload),
    /** The same object for as long as the profile is the same. */
    get: (address?: string | null): hUserInfo | undefined => {
      if (!address) return undefined;
      const raw = this.#profiles.getRawProfile(address);
      const known = this.#people.get(address);
      if (!raw || known?.raw === raw) return known?.shown;
      const shown = new hUserInfo();
      shown._import(raw);
      shown.address = address;
      this.#people.set(address, { raw, shown });
      return shown;
    },
    getRawProfile: (address: string): RawProfile | undefined => this.#profiles.getRawProfile(address),
    getmyoriginal: (): hUserInfo | undefined => this.userInfo.get(this.#me()),
    getmy: (): hUserInfo | undefined => this.userInfo.getmyoriginal()?.clone(),
    /** `clname` names them in links. */
    getShortForm: (address: string): { address: string; name: string; clname: string; image: string } => {
      const { name = "", image = "" } = this.userInfo.get(address) ?? {};
      return { address, name, clname: name, image };
    },
    findlocal: (test: (profile: hUserInfo) => boolean): hUserInfo | undefined =>
      [...this.#people.values()].map(({ shown }) => shown).find(test),
    cleanData: (forms: readonly object[]): hUserInfo[] =>
      forms.map((form) => {
        const shown = new hUserInfo();
        shown._import(form);
        return shown;
      }),
    /** Profiles that came with another answer: they count until the full ones are loaded. */
    insertFromResponseSmall: (forms: readonly RawProfile[]): void => {
      for (const raw of forms) {
        if (!raw.address || this.#profiles.getRawProfile(raw.address)) continue;
        const [shown] = this.userInfo.cleanData([raw]);
        shown.address = raw.address;
        this.#people.set(raw.address, { raw, shown });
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
      return Object.fromEntries(
        all.flatMap((address) => [[address, this.#states.get(address)!]]).filter(([, has]) => has),
      );
    },
    get: (address: string): UserState | undefined => this.#states.get(address),
    getmy: (): UserState | undefined => this.#states.get(this.#me()),
  };

  readonly accSet = {
    load: async (address: string, reload = false): Promise<void> => {
      if (!reload && (this.#settings.has(address) || this.#newSettings(address))) return;
      const answer = await askTrusted(this.#host.api, nodeMethods.accountSettings, [address]);
      const [found] = [answer].flat();
      const shown = new hSettings();
      shown._import(found);
      shown.address = address;
      if (!this.#newSettings(address)) this.#settings.set(address, shown);
    },
    get: (address: string): hSettings | undefined => this.#newSettings(address) ?? this.#settings.get(address),
  };

  /** Those that the signed-in user has on the way to the chain. */
  #newSettings(address: string): hSettings | undefined {
    const waiting = address === this.#me() ? this.#waiting("accSet") : [];
    return waiting.findLast(({ rejected, __action }) => !rejected || __action.rejectWait);
  }

  readonly nameAddress = {
    /** Nothing when the name is free. */
    load: async (name: string, reload = false): Promise<string | undefined> => {
      const key = name.toLowerCase();
      const known = this.#names.get(key);
      if (known && !reload) return known;
      const owner = readAddress(await askTrusted(this.#host.api, nodeMethods.nameOwner, [name]));
      if (owner) this.#names.set(key, owner);
      else this.#names.delete(key);
      return owner || undefined;
    },
  };

  readonly transaction = {
    /** Fails for an unknown one with the node's code. */
    load: async (id: string, update = false, options?: object): Promise<Record<string, any>> => {
      const known = this.#transactions.get(id);
      if (known?.height && !update) return known; // until it is in a block it changes
      const found = asRecord(await this.#host.api.rpc(nodeMethods.transaction, [id, 1], options && { rpc: options }));
      this.#transactions.set(id, found);
      return found;
    },
    get: (id: string): Record<string, any> | undefined => this.#transactions.get(id),
  };

  readonly postScores = {
    load: async (postId: string, reload = false): Promise<object[]> => {
      const known = this.#postRatings.get(postId);
      if (known && !reload) return known;
      const ratings = ([await this.#rpc(nodeMethods.postRatings, [postId])].flat() as object[]).filter(Boolean);
      this.#postRatings.set(postId, ratings);
      return ratings;
    },
    get: (postId: string): object[] | undefined => this.#postRatings.get(postId),
    /** With the user's own on its way. */
    tempAdd: (ratings: readonly object[], postId: string): object[] => {
      const waiting = this.#waiting("upvoteShare").filter(({ share }) => share.v === postId);
      const isOther = ({ address }: { address?: string }) => !waiting.length || address !== this.#me();
      const own = waiting.map(({ value, actor: address, temp, relay }) => ({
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
    /** Also notes them on the posts and comments. */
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

  #waiting = (type: string): any[] => this.#host.Actions.getAccounts()[this.#me()]?.getTempActions(type) ?? [];

  /** The user's posts are as their edits on the way make them: whoever edits one again goes on from there. */
  showEdits = (): void => {
    for (const edit of this.#waiting("share").filter(({ __action }) => __action.isOnItsWay)) {
      const { txid, caption, message, url, tags, images, settings, language, poll } = edit;
      Object.assign(this.share.get(txid) ?? {}, { caption, message, url, tags, images, settings, language, poll });
    }
  };

  readonly getfromtotransactions = Object.assign(new Requests(), {
    /** Payments on their way count too, with a note only those that carry it. Times in seconds, amounts in units. */
    tempAdd: (list: PaidAmount[], from: string, to: string, note?: string): PaidAmount[] => {
      if (from !== this.#me()) return list;
      const waiting = this.#waiting("transaction") as (Transaction & { time: Date; __action: Action })[];
      const paid = waiting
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
      ...this.#waiting("subscribe").filter(test),
      ...list,
    ],
  };

  readonly jury = {
    getjuryassigned: async (address: string): Promise<any[]> =>
      asRecords(await this.#rpc(nodeMethods.juryCases, [address])),
    /** Without those on which a verdict is on its way. */
    tempRemove: <T extends { id?: string }>(cases: readonly T[]): T[] => {
      const judged = this.#waiting("modVote").map(({ s2 }) => s2.v);
      return cases.filter(({ id }) => !judged.includes(id));
    },
    clear: (): void => {},
  };

  #relation(name: RelationName) {
    const lists = new Map<string, unknown[]>();
    return {
      lists,
      /** From the full profile. */
      load: async (address: string, reload = false): Promise<unknown[]> => {
        const known = lists.get(address);
        if (known && !reload) return known;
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
    /** What is known of the kind; of one record where an id or address is given. */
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

  /** A new block may have more than they tell. */
  forgetAnswers = (): void => {
    for (const kind of Object.values(this)) if ("forgetAnswers" in kind) kind.forgetAnswers();
    this.#postRatings.clear();
  };

  /** Another user must not find what this one has looked at. */
  clearStorageAndObjects = (): void => {
    this.#people.clear();
    for (const kind of [this.share, this.comment, this.collection]) kind.forget();
    this.forgetAnswers();
    for (const kind of ["userState", "accSet", "transaction", "subscribes", "subscribers", "blocking"])
      this.clear.all(kind);
    void this.#profiles.forget().catch((error: unknown) => console.warn("[hsdk]", error));
  };

  clearIdCacheAll = (): void => this.clear.all("nameAddress");
}
