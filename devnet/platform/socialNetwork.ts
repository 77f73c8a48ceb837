/** The data of the social network, derived from the mined records: profiles, posts, comments, ratings and subscriptions. */
import { NodeError, rejection } from "./errors.ts";
import type { ChainRecord } from "./records.ts";
import type { ChainTransaction } from "./transactions.ts";

export interface Profile {
  address: string;
  /** Never changes, since clients sort the members of a chat by it when they derive a message's key. */
  id: number;
  regdate: number;
  /** The id of the transaction that published it. */
  hash: string;
  /** The fields of the record `UserInfo`, such as `n` for the name and `k` for the public keys. */
  data: Record<string, any>;
}

export interface Entry {
  id: string;
  address: string;
  time: number;
  height: number;
  /** The kind of its record. */
  kind: string;
  data: Record<string, any>;
}

interface Rating {
  address: string;
  value: number;
}

const FIRST_ID = 1000;
const POSTS = ["share", "video", "audio", "article"];
const FOLLOWS = ["subscribe", "subscribePrivate"];

const sameName = (a: unknown, b: unknown) => String(a).toLowerCase() === String(b).toLowerCase();

export class SocialNetwork {
  readonly profiles = new Map<string, Profile>();
  readonly posts = new Map<string, Entry>();
  readonly comments = new Map<string, Entry>();
  /** Ratings by the id of the post or comment. */
  readonly #ratings = new Map<string, Rating[]>();
  /** How often a post was boosted, by its id. */
  readonly #boosts = new Map<string, number>();
  readonly #follows = new Map<string, Set<string>>();
  readonly #blocks = new Map<string, Set<string>>();
  /** The settings records of accounts. */
  readonly settings = new Map<string, object>();
  #registered = 0;

  ratings = (id: string): Rating[] => this.#ratings.get(id) ?? [];
  boostOf = (id: string): number => this.#boosts.get(id) ?? 0;
  followedBy = (address: string): string[] => [...(this.#follows.get(address) ?? [])];
  followersOf = (address: string): string[] =>
    [...this.#follows].filter(([, followed]) => followed.has(address)).map(([follower]) => follower);
  blockedBy = (address: string): string[] => [...(this.#blocks.get(address) ?? [])];
  commentsOf = (postId: string): Entry[] =>
    [...this.comments.values()].filter((comment) => comment.data.postid === postId);
  byName = (name: string): Profile | undefined =>
    [...this.profiles.values()].find((profile) => sameName(profile.data.n, name));
  /** The author of a post or comment; empty if it doesn't exist. */
  authorOf = (id: string): string => (this.posts.get(id) ?? this.comments.get(id))?.address ?? "";
  /** Newest first, without posts above the height. */
  postsOf = (address: string, height = Infinity): Entry[] =>
    [...this.posts.values()]
      .filter((post) => post.address === address && post.height <= height)
      .toSorted((a, b) => b.time - a.time);
  /** The sum of all ratings of the account's posts. */
  reputationOf = (address: string): number =>
    this.postsOf(address)
      .flatMap(({ id }) => this.ratings(id))
      .reduce((sum, { value }) => sum + value, 0);

  /** Throws if the network's rules forbid the record. Records in the mempool count, too. */
  check(author: string, { kind, data }: ChainRecord, mempool: ChainTransaction[]): void {
    const sameKind = mempool.filter(({ record }) => record?.kind === kind);
    if (kind === "userInfo") {
      if (!String(data.n).trim()) throw new NodeError(rejection.nameNotAllowed, "the name is blank");
      const owner = this.byName(data.n)?.address;
      const taken = sameKind.some((other) => other.author !== author && sameName(other.record!.data.n, data.n));
      if (taken || (owner && owner !== author))
        throw new NodeError(rejection.nameNotAllowed, `the name ${data.n} is taken`);
    }
    if (kind === "upvoteShare") {
      const rated =
        this.ratings(data.share).some(({ address }) => address === author) ||
        sameKind.some((other) => other.author === author && other.record!.data.share === data.share);
      if (rated) throw new NodeError(rejection.tooManyRatings, "rated already");
      if (this.posts.get(data.share)?.address === author) throw new NodeError(rejection.ownPost, "own post");
    }
  }

  apply({ txid, author, time, height, record }: ChainTransaction): void {
    if (!record) return;
    const { kind, data } = record;
    const entry: Entry = { id: txid, address: author, time, height: height!, kind, data };
    if (kind === "userInfo") this.#saveProfile(author, time, txid, data);
    else if (kind === "accDel") this.profiles.delete(author);
    else if (POSTS.includes(kind)) this.#save(this.posts, data.txidEdit, entry);
    else if (kind === "contentDelete") this.#remove(this.posts, data.txidEdit, author);
    else if (kind === "comment" || kind === "commentEdit") this.#save(this.comments, data.id, entry);
    else if (kind === "commentDelete") this.#remove(this.comments, data.id, author);
    else if (kind === "upvoteShare") this.#rate(data.share, author, data.value);
    else if (kind === "cScore") this.#rate(data.commentid, author, data.value);
    else if (kind === "contentBoost") this.#boosts.set(data.content, this.boostOf(data.content) + 1);
    else if (FOLLOWS.includes(kind)) this.#follows.set(author, new Set(this.followedBy(author)).add(data.address));
    else if (kind === "unsubscribe") this.#follows.get(author)?.delete(data.address);
    else if (kind === "blocking") this.#blocks.set(author, new Set(this.blockedBy(author)).add(data.address));
    else if (kind === "unblocking") this.#blocks.get(author)?.delete(data.address);
    else if (kind === "accSet") this.settings.set(author, data);
  }

  #saveProfile(address: string, time: number, hash: string, data: Profile["data"]): void {
    const { id, regdate } = this.profiles.get(address) ?? { id: FIRST_ID + ++this.#registered, regdate: time };
    this.profiles.set(address, { address, id, regdate, hash, data });
  }

  /** An edit replaces the data, but keeps the id and the time. */
  #save(entries: Map<string, Entry>, editedId: string | undefined, entry: Entry): void {
    const edited = editedId ? entries.get(editedId) : undefined;
    if (!editedId) entries.set(entry.id, entry);
    else if (edited?.address === entry.address) edited.data = entry.data;
  }

  #remove(entries: Map<string, Entry>, id: string, author: string): void {
    if (entries.get(id)?.address === author) entries.delete(id);
  }

  #rate(id: string, address: string, value: unknown): void {
    this.#ratings.set(id, [...this.ratings(id), { address, value: Number(value) }]);
  }
}
