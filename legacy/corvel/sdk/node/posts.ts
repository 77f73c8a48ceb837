/** Single posts by id, deleting posts, and the reported posts that the user has to judge as a jury member. */
import { Remove } from "#entities/platform/records/index";
import type { hShare } from "../../../display/index";
import { successCheck } from "../../../toolkit/index";
import type { Platform } from "../../platform";
import type { FeedQuery } from "./feedQuery";
import { Feeds, type FeedDone } from "./feeds";

type PageDone = (posts: hShare[] | null, error: unknown, about: { count?: number } | FeedQuery) => void;

export class Posts extends Feeds {
  readonly clbks: { added: Record<string, ((post: hShare) => void) | null | undefined> } = { added: {} };
  /** The last page that was loaded of each list of ids. */
  readonly #pages = new Map<string, string[]>();

  constructor(platform: Platform) {
    super(platform);
    const forgetFeeds = this.forget;
    this.forget = () => {
      forgetFeeds();
      this.#pages.clear();
    };
  }

  txids = ({ txids = [] }: FeedQuery, done?: PageDone, reload?: boolean): void =>
    this.getbyid(txids, (posts, error, about = {}) => done?.(posts, error, about), reload);

  /** Loads one page. Each page starts with the last post of the previous one. */
  getbyids = (ids: string[], begin?: string | null, size = 10, done?: PageDone, reload?: boolean): void => {
    const about = { count: size || 10 };
    const key = JSON.stringify(ids);
    if (reload) this.#pages.delete(key);
    const last = this.#pages.get(key)?.at(-1);
    if (!ids.length || (last && !begin && last === ids.at(-1))) return done?.([], null, about);
    const from = Math.max(0, ids.indexOf(begin || last || ids[0]));
    const page = ids.slice(from, from + about.count);
    this.getbyid(
      page,
      (posts, error) => {
        if (posts) this.#pages.set(key, page);
        else this.#pages.delete(key);
        done?.(posts, error ?? null, about);
      },
      reload,
    );
  };

  getbyidsp = ({ txids = [], begin }: FeedQuery, done?: PageDone, reload?: boolean): void =>
    this.getbyids(txids, begin, 10, done, reload);

  /** Posts that are saved on this device, the last saved first. */
  getsavedbyids = (query: FeedQuery, done?: PageDone): void => {
    const { txids = [] } = query;
    if (!txids.length) return done?.([], null, query);
    const { app, sdk } = this.platform;
    const posts = txids.flatMap((txid) => {
      const record = sdk.localshares.getShare(txid);
      const saved = record?.share;
      if (!saved?.share || !saved.user?.adr) return [];
      sdk.localshares.loadAuthors([record!]);
      app.hsdk.share.insertFromResponseSmall({ ...saved.share, ___temp: true });
      const post = app.hsdk.share.get(txid);
      if (post && saved.timestamp) post.downloadedDate = new Date(saved.timestamp);
      return post ?? [];
    });
    const timeOf = ({ downloadedDate }: hShare) => downloadedDate?.getTime() ?? 0;
    done?.(
      posts.toSorted((a, b) => timeOf(b) - timeOf(a)),
      null,
      { count: txids.length },
    );
  };

  /** Returns why the signed-in user may not see the post, or false if nothing forbids it. */
  checkvisibility = (post: Partial<hShare>): string | false => {
    const { app, sdk } = this.platform;
    const me = app.user.address.value;
    const visibility = post.visibility?.();
    if (!visibility || (me && (post.address === me || sdk.user.type(me) === "moderator"))) return false;
    if (visibility === "reg") return !me && "reg";
    const isFollowed = Boolean(me && post.address && app.hsdk.userInfo.getmy()?.relation(post.address, "subscribes"));
    if (visibility === "sub" && isFollowed) return false;
    if (visibility !== "paid") return visibility;
    if (isFollowed) {
      const check = sdk.paidsubscription.checkvisibilityCache(post.address!);
      if (!check) return "paid_check";
      if ("error" in check) return "paid_error";
      if (check.result === "paid_success") return false;
    }
    return app.paidsubscriptiondisable ? "paid_paidsubscriptiondisable" : "paid";
  };

  add = (post: hShare): void => {
    this.storage[post.txid] = post;
    for (const listener of Object.values(this.clbks.added)) listener?.(post);
  };

  delete = (txid: string, done?: (error: unknown, alias: object | null) => void): void => {
    const record = new Remove();
    record.txidEdit.set(txid);
    void this.platform.app.Actions.addActionAndSendIfCan(record).then(
      (action) => {
        successCheck();
        done?.(null, action.get());
      },
      (error: unknown) => done?.(error, null),
    );
  };

  /** The jury cases of the signed-in user, without those already judged. */
  jury = ({ page = 0, count = 20 }: FeedQuery, done?: FeedDone<any>): void => {
    const address = this.platform.app.user.address.value;
    if (!address) return done?.([]);
    const { jury } = this.platform.app.hsdk;
    const size = Number(count);
    const loading = jury.getjuryassigned(address).catch((error: unknown) => {
      console.warn("[corvel] cases not loaded:", error);
      return [];
    });
    void loading.then((cases) => done?.(jury.tempRemove(cases.slice(page * size, (page + 1) * size)), null, {}));
  };
}
