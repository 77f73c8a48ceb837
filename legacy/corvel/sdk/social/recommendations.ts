/** Recommends posts that the user hasn't seen yet, by tags and authors that the user likes. */
import { takeWithinQuota } from "#shared/lib/storage/storageQuota";
import type { hShare } from "../../../display/index";
import { slowMade } from "../../../lib/index";
import { randomizer } from "../../../lib/random";
import { callBack, type Done } from "../../callbacks";
import { AccountRecord } from "../../accountRecord";
import type { Platform } from "../../platform";
import { pointOf, rankPosts, withoutBlockedAuthors } from "./recommendations/ranking";
import { fetchPosts, hashOf, infoOf, newTask, type Task, type TaskType } from "./recommendations/tasks";

interface StoredPost {
  date: number;
  /** The exported post, with its last comment. */
  share: Omit<ReturnType<hShare["export"]>, "lastComment"> & { lastComment?: object | string };
  info: Reason;
}

interface Reason {
  key: TaskType;
  info: object;
}

interface Stored {
  /** Completed tasks, newest first. */
  status: Task[];
  /** Posts that were already recommended, newest first. */
  shares: { txid: string; date: number }[];
  /** The number of recommended posts that the user liked, by the type of their task. */
  keys: Partial<Record<TaskType, number>>;
  unseen: StoredPost[];
}

const MAX_STORED = 300;
/** With this many posts in stock, no further task starts. */
const MIN_STOCK = 6;
const DEBOUNCE_MS = 1000;
const MAX_UNSEEN_AGE_S = 3600;

const page = globalThis as { testhalvora?: boolean };

export class Recommendations {
  readonly #platform: Platform;
  readonly #stored: AccountRecord<Stored>;
  /** The storage key whose changes by other tabs are watched. After a sign-out, `lskey` returns another one. */
  #watchedKey = "";
  /** Replaced at each sign-out, so that results of running tasks are dropped. */
  #session = {};
  readonly #timers: { plan?: ReturnType<typeof setTimeout>; make?: ReturnType<typeof setTimeout> } = {};
  enabled = true;
  planned: Task[] = [];
  /** Posts in stock, the best first. */
  shares: hShare[] = [];
  /** The reason for a recommendation, by the post's id. */
  sharesinfo: Record<string, Reason> = Object.create(null);

  constructor(platform: Platform) {
    this.#platform = platform;
    this.#stored = new AccountRecord(
      platform,
      () => (page.testhalvora ? "recommendations_tn" : "recommendations"),
      () => ({ status: [], shares: [], keys: {}, unseen: [] }),
    );
  }

  lskey = (): string => this.#stored.key();

  get storage(): Stored {
    return this.#stored.value;
  }

  init = (done?: Done): void =>
    callBack(
      this.load().then(() => {
        this.scheduler();
        this.destroy();
        this.#watchedKey = this.lskey();
        this.#platform.sdk.syncStorage.on("change", this.#watchedKey, () => void this.load());
      }),
      done,
    );
  destroy = (): void => this.#platform.sdk.syncStorage.off("change", this.#watchedKey);

  forget = (): void => {
    this.destroy();
    this.#session = {};
    for (const timer of Object.values(this.#timers)) clearTimeout(timer);
    this.#stored.forget();
    this.planned = [];
    this.shares = [];
    this.sharesinfo = Object.create(null);
  };

  /** Restores the stored stock, without posts that this page has already loaded and may have shown. */
  load = async (): Promise<void> => {
    const { share } = this.#platform.app.hsdk;
    this.#stored.forget();
    const since = this.#platform.currentTime() - MAX_UNSEEN_AGE_S;
    const unseen = this.storage.unseen.filter(({ share: { txid }, date }) => !share.get(txid) && date > since);
    this.sharesinfo = Object.assign(
      Object.create(null),
      Object.fromEntries(unseen.map(({ share: { txid }, info }) => [txid, info])),
    );
    share.insertFromResponseSmall(unseen.map((waiting) => waiting.share));
    this.shares = share.gets(unseen.map(({ share: { txid } }) => txid)).filter((post) => !!post);
  };

  save = (): void => {
    const { comment } = this.#platform.app.hsdk;
    const date = this.#platform.currentTime();
    const unseen = this.shares.flatMap((post) => {
      const last = comment.get(post.lastComment);
      if (post.lastComment && !last) return [];
      return {
        date,
        share: { ...post.export(), ...(last && { lastComment: last.export() }) },
        info: this.sharesinfo[post.txid],
      };
    });
    this.storage.unseen = takeWithinQuota(unseen, (waiting) => JSON.stringify(waiting).length);
    this.#stored.save();
  };

  // ---- finding ----

  scheduler = (): void => void (this.#timers.plan = slowMade(this.schedulermake, this.#timers.plan, DEBOUNCE_MS));
  schedulermake = (): void => {
    if (!this.enabled) return;
    this.clearplanned();
    this.#platform.app.user.isState((isSignedIn) => {
      if (!isSignedIn) return;
      this.schedulers.tags();
      this.maketasksdebounced();
    });
  };

  readonly schedulers = {
    tags: (): void => {
      const tags = this.#platform.sdk.memtags.getprobtags(3);
      if (tags.length) this.plans({ tags, hash: hashOf(tags) }, "tags");
    },
    users: (): void => {
      const person = randomizer(this.#platform.sdk.activity.getinterestingUsers());
      if (person) this.plans({ address: person.address }, "users");
    },
  };

  plans = (data: Partial<Task>, type: TaskType): void => {
    const task = newTask(this.#platform, type, data);
    const subject = { users: "address", tags: "hash" } as const;
    if (!Object.hasOwn(subject, type)) return;
    if (!this.planned.some((other) => other.type === type && other[subject[type]] === task[subject[type]]))
      this.planned.push(task);
  };
  clearplanned = (): void => void (this.planned = this.planned.filter(({ status }) => status !== "completed"));

  maketasksdebounced = (): void => void (this.#timers.make = slowMade(this.maketasks, this.#timers.make, DEBOUNCE_MS));
  maketasks = (): void => {
    const isBusy = this.planned.some(({ status }) => status === "processing");
    if (this.planned.length && this.shares.length < MIN_STOCK && !isBusy) void this.maketask(this.planned[0]);
  };

  maketask = async (task: Task): Promise<void> => {
    if (task.status !== "created") return;
    task.status = "processing";
    const session = this.#session;
    const posts = await fetchPosts(this.#platform, task);
    if (session !== this.#session) return; // the user has signed out
    task.status = "completed";
    const existingIds = new Set([...this.storage.shares, ...this.shares].map(({ txid }) => txid));
    for (const post of posts.filter(({ txid }) => !existingIds.has(txid))) {
      this.sharesinfo[post.txid] = { key: task.type, info: infoOf(task) };
      this.shares.push(post);
    }
    task.shares = posts.map(({ txid }) => txid);
    this.prepareshares();
    this.add(task);
  };

  add = (task: Task): void => {
    this.storage.status = [task, ...this.storage.status].slice(0, MAX_STORED);
    this.save();
  };
  getcompleted = (type: TaskType): Task[] =>
    this.storage.status.filter((task) => task.type === type && task.status === "completed");

  // ---- recommending ----

  point = (post: hShare): number => pointOf(this.#platform, post);
  prepareshares = (): void =>
    void (this.shares = rankPosts(this.#platform, withoutBlockedAuthors(this.#platform, this.shares)));

  getshares = (count = 1): hShare[] => {
    this.shares = withoutBlockedAuthors(this.#platform, this.shares); // the user may have blocked an author since
    const nextPosts = this.shares.splice(0, count || 1);
    if (!nextPosts.length) return nextPosts;
    const date = this.#platform.currentTime();
    const recommended = nextPosts.map(({ txid }) => ({ txid, date })).toReversed();
    this.storage.shares = [...recommended, ...this.storage.shares].slice(0, MAX_STORED);
    this.save();
    return nextPosts;
  };

  /** Called when the user likes a recommended post. */
  successRecommendation = ({ txid }: { txid: string }): void => {
    const reason = this.sharesinfo[txid];
    if (!reason) return;
    const { keys } = this.storage;
    keys[reason.key] = (keys[reason.key] ?? 0) + 1;
    this.save();
  };
}
