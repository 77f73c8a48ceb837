/** Comments on posts, including the signed-in user's own ones that are not on the chain yet. */
import type { Comment, CommentScore } from "#entities/platform/records/index";
import type { hComment } from "../../../display/index";
import { callBackErrorFirst, type Done, type ErrorFirst } from "../../callbacks";
import { mergeEntries } from "../../threeWayMerge";
import type { Platform } from "../../platform";

type PendingComment = hComment & { temp?: boolean; relay?: boolean };

const BLOCKED = "blockedcomments";
const PRIORITY = 2;
/** If all coins are pending, the comment fails at once: its author is still there and can try again. */
const FAIL_IF_COINS_PENDING = { rejectIfError: ["actions_noinputs_wait"] };

/** Applies a pending edit or deletion. */
function applyChange(comment: hComment, change?: PendingComment): hComment {
  if (!change) return comment;
  const { message, url, images, info, deleted, temp, relay } = change;
  return Object.assign(comment.clone(), deleted ? { deleted } : { message, url, images, info }, { temp, relay });
}

export class Comments {
  readonly #platform: Platform;
  storage = {};
  blocked: Record<string, unknown> = {};
  /** The stored list when it was last read or written, which is the base of the next merge. */
  #base = "{}";

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => this.#setBlocked("{}");

  #me = (): string => this.#platform.app.user.address.value ?? "";

  /** On errors, the error is the first argument. */
  getbyid = (ids: string | string[], done: (comments: any, error?: unknown) => void, isReload?: boolean): void => {
    const { comment } = this.#platform.app.hsdk;
    const all = [ids].flat();
    void comment.load(all, isReload).then(
      () => {
        const comments = comment.gets(all).filter((found) => !!found);
        this.users(comments, (_people, error) => done(comments, error));
      },
      (error: unknown) => done(error),
    );
  };

  async #load(method: string, parameters: unknown[], key: unknown, options?: object): Promise<hComment[]> {
    const { api, hsdk } = this.#platform.app;
    const answer: unknown = await hsdk.comment.request(() => api.rpc(method, parameters, options), key);
    const records = Array.isArray(answer) ? (answer as { id: string }[]) : [];
    return hsdk.comment.gets(records.map(({ id }) => id)).filter((found) => !!found);
  }

  /** A post's top-level comments, or the replies to one of them. */
  getclear = (txid: string, parent: string | null | undefined, done: Done<hComment[]>, options?: object): void => {
    const parameters = [txid, parent || "", this.#me()];
    void this.#load("getcomments", parameters, { parameters }, options).then(
      (comments) => {
        const hasSameParent = ({ postid, parentid }: hComment) =>
          postid === txid && (parentid || "") === (parent || "");
        const pending: PendingComment[] = this.#platform.app.hsdk.comment.tempAdd([], hasSameParent);
        const loadedIds = new Set(comments.map(({ id }) => id));
        const latestChange = new Map(pending.toReversed().map((comment) => [comment.id, comment])); // newest comes first
        const added = pending.filter((one) => !loadedIds.has(one.id) && latestChange.get(one.id) === one);
        done([...added, ...comments.map((one) => applyChange(one, latestChange.get(one.id)))]);
      },
      (error: unknown) => {
        console.error("[corvel] comments not loaded:", error);
        done(null, error);
      },
    );
  };

  last = (done: (comments: hComment[], error?: unknown) => void): void => {
    const parameters = ["20", "", this.#platform.app.localization.key];
    void this.#load("getlastcomments", parameters, parameters).then(
      (comments) => done(comments.filter(({ deleted }) => !deleted)),
      (error: unknown) => done([], error),
    );
  };

  send = (comment: Comment, done?: ErrorFirst<object>): void => callBackErrorFirst(this.#send(comment), done);

  async #send(comment: Comment): Promise<object> {
    const { app } = this.#platform;
    await comment.uploadImages(app, () => {});
    if (comment.checkloaded()) throw "imageerror";
    const action = await app.Actions.addActionAndSendIfCan(comment, PRIORITY, this.#me(), FAIL_IF_COINS_PENDING);
    return action.get();
  }

  #queue = (record: Comment | CommentScore, done?: ErrorFirst<object>): void =>
    callBackErrorFirst(
      this.#platform.app.Actions.addActionAndSendIfCan(record).then((action) => action.get()),
      done,
    );
  /** `comment` must be marked as deleted. */
  delete = (comment: Comment, done?: ErrorFirst<object>): void => this.#queue(comment, done);
  upvote = (rating: CommentScore, done?: ErrorFirst<object>): void => this.#queue(rating, done);

  /** Loads the authors' profiles. */
  users = (comments: { address: string }[], done?: Done<object>): void =>
    void this.#platform.sdk.users.get(
      comments.map(({ address }) => address),
      done,
      true,
    );

  address = (id: string): string => this.#platform.app.hsdk.comment.get(id)?.address ?? "";

  #setBlocked(text: string): void {
    this.blocked = JSON.parse(text);
    this.#base = text;
  }

  /** Merges the changes of other tabs. */
  saveblocked = (): void => {
    const { app, sdk } = this.#platform;
    const owner = sdk.address.hvra()?.address;
    if (!owner) return;
    const base = JSON.parse(this.#base);
    const ours = this.blocked;
    this.loadblocked();
    this.blocked = mergeEntries(ours, base, this.blocked);
    this.#base = JSON.stringify(this.blocked);
    app.settings?.set(owner, BLOCKED, this.#base);
  };

  loadblocked = (done?: () => void): void => {
    const owner = this.#platform.sdk.address.hvra()?.address;
    try {
      this.#setBlocked((owner && this.#platform.app.settings?.get(owner, BLOCKED)) || "{}");
    } catch (error) {
      console.warn("[corvel] blocked comments not read:", error);
    }
    done?.();
  };
}
