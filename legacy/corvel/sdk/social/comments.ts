/** Comments on posts: the chain's, with the signed-in user's own on their way there. */
import type { Comment, CommentScore } from "#entities/platform/records/index";
import type { hComment } from "../../../display/index";
import { callBackErrorFirst, type Done, type ErrorFirst } from "../../callbacks";
import { mergeEntries } from "../../threeWayMerge";
import type { Platform } from "../../platform";

type Waiting = hComment & { temp?: boolean; relay?: boolean };

const BLOCKED = "blockedcomments";
const PRIORITY = 2;
/** The writer is still there to hear that it has to be tried again. */
const REFUSE_IF_COINS_WAIT = { rejectIfError: ["actions_noinputs_wait"] };

/** As it will be once an edit or deletion has arrived. */
function changed(comment: hComment, change?: Waiting): hComment {
  if (!change) return comment;
  const { message, url, images, info, deleted, temp, relay } = change;
  return Object.assign(comment.clone(), deleted ? { deleted } : { message, url, images, info }, { temp, relay });
}

export class Comments {
  readonly #platform: Platform;
  storage = {};
  blocked: Record<string, unknown> = {};
  /** As they were last read or written. */
  #known = "{}";

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => this.#take("{}");

  #me = (): string => this.#platform.app.user.address.value ?? "";

  /** After a failure the error comes first. */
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

  async #ask(method: string, parameters: unknown[], key: unknown, options?: object): Promise<hComment[]> {
    const { api, hsdk } = this.#platform.app;
    const answer: unknown = await hsdk.comment.request(() => api.rpc(method, parameters, options), key);
    const records = Array.isArray(answer) ? (answer as { id: string }[]) : [];
    return hsdk.comment.gets(records.map(({ id }) => id)).filter((found) => !!found);
  }

  /** The first level of a post's comments, or the answers to one of them. */
  getclear = (txid: string, parent: string | null | undefined, done: Done<hComment[]>, options?: object): void => {
    const parameters = [txid, parent || "", this.#me()];
    void this.#ask("getcomments", parameters, { parameters }, options).then(
      (comments) => {
        const isHere = ({ postid, parentid }: hComment) => postid === txid && (parentid || "") === (parent || "");
        const waiting: Waiting[] = this.#platform.app.hsdk.comment.tempAdd([], isHere);
        const known = new Set(comments.map(({ id }) => id));
        const own = new Map(waiting.toReversed().map((comment) => [comment.id, comment])); // the newest comes first
        const added = waiting.filter((one) => !known.has(one.id) && own.get(one.id) === one);
        done([...added, ...comments.map((one) => changed(one, own.get(one.id)))]);
      },
      (error: unknown) => {
        console.error("[corvel] comments not loaded:", error);
        done(null, error);
      },
    );
  };

  last = (done: (comments: hComment[], error?: unknown) => void): void => {
    const parameters = ["20", "", this.#platform.app.localization.key];
    void this.#ask("getlastcomments", parameters, parameters).then(
      (comments) => done(comments.filter(({ deleted }) => !deleted)),
      (error: unknown) => done([], error),
    );
  };

  send = (comment: Comment, done?: ErrorFirst<object>): void => callBackErrorFirst(this.#send(comment), done);

  async #send(comment: Comment): Promise<object> {
    const { app } = this.#platform;
    await comment.uploadImages(app, () => {});
    if (comment.checkloaded()) throw "imageerror";
    const action = await app.Actions.addActionAndSendIfCan(comment, PRIORITY, this.#me(), REFUSE_IF_COINS_WAIT);
    return action.get();
  }

  #queue = (record: Comment | CommentScore, done?: ErrorFirst<object>): void =>
    callBackErrorFirst(
      this.#platform.app.Actions.addActionAndSendIfCan(record).then((action) => action.get()),
      done,
    );
  /** Takes a comment that is marked for deletion. */
  delete = (comment: Comment, done?: ErrorFirst<object>): void => this.#queue(comment, done);
  upvote = (rating: CommentScore, done?: ErrorFirst<object>): void => this.#queue(rating, done);

  /** Loads the authors. */
  users = (comments: { address: string }[], done?: Done<object>): void =>
    void this.#platform.sdk.users.get(
      comments.map(({ address }) => address),
      done,
      true,
    );

  address = (id: string): string => this.#platform.app.hsdk.comment.get(id)?.address ?? "";

  #take(text: string): void {
    this.blocked = JSON.parse(text);
    this.#known = text;
  }

  /** With those that other tabs have blocked, and without those that they let speak again. */
  saveblocked = (): void => {
    const { app, sdk } = this.#platform;
    const owner = sdk.address.hvra()?.address;
    if (!owner) return;
    const before = this.#known;
    const mine = this.blocked;
    this.loadblocked();
    this.blocked = mergeEntries(mine, JSON.parse(before), this.blocked);
    this.#known = JSON.stringify(this.blocked);
    app.settings?.set(owner, BLOCKED, this.#known);
  };

  loadblocked = (done?: () => void): void => {
    const owner = this.#platform.sdk.address.hvra()?.address;
    try {
      this.#take((owner && this.#platform.app.settings?.get(owner, BLOCKED)) || "{}");
    } catch (error) {
      console.warn("[corvel] blocked comments not read:", error);
    }
    done?.();
  };
}
