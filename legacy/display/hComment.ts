import { trimHtml } from "../lib/format";
import { nl2br, trimrn } from "#entities/platform/lib/text";
import { sumUnits } from "#entities/platform/queue/coins";
import { Comment } from "#entities/platform/records/comment";
import type { CommentScore, ModFlag } from "#entities/platform/records/smallRecords";
import { emojiPictures } from "./emojiPictures";
import { commentRating, flag } from "./reactions";
import { nameOf, type ShareCard, type SocialApp } from "./shareCard";
import { clean, cleanLine, preview } from "./texts";

const PREVIEW_LENGTH = 90;

const toFlag = (value: unknown): 0 | 1 => (Number(value) === 1 ? 1 : 0);

/** The address to which the comment replies. Null for replies to its own author. */
function addressee(form: any, author: string): string | null {
  const isOther = (address?: string) => address && address !== author;
  if (isOther(form.addressCommentAnswer)) return form.addressCommentAnswer;
  return form.commentTo || [form.addressCommentParent, form.addressContent].find(isOther) || null;
}

/** A comment on a post, as pages display it. */
export class hComment {
  readonly type = "comment";
  url = "";
  message = "";
  images: string[] = [];
  info = "";
  /** The id of the post. */
  postid = "";
  id = "";
  /** The top-level comment, and the comment to which this one replies. */
  parentid = "";
  answerid = "";
  time = new Date();
  /** The time of the last edit. */
  timeUpd = new Date();
  /** The number of replies. */
  children = 0;
  /** The donation that came with the comment, in units of 10^-8 coin. */
  amount = 0;
  address = "";
  commentTo: string | null = null;
  scoreDown = 0;
  scoreUp = 0;
  /** The user's own rating, and the one that the nodes have. */
  myScore = 0;
  myVal?: number;
  rating?: unknown;
  deleted = false;
  /** Set by the nodes if the comment is blocked. */
  blck_cmt_cnt: 0 | 1 = 0;
  blck_cnt_cmt: 0 | 1 = 0;
  reputation = 0;

  /** Accepts a node's answer, a stored record or an export. */
  _import(form: any): void {
    if (form.msgparsed) {
      const { url, message, images, info } = form.msgparsed;
      Object.assign(this, {
        url: url || "",
        message: message || "",
        images: images ? [images].flat() : [],
        info: info || "",
      });
    }
    for (const name of ["postid", "answerid", "parentid", "address"] as const) this[name] = form[name] ?? "";
    this.blck_cmt_cnt = toFlag(form.blck_cmt_cnt);
    this.blck_cnt_cmt = toFlag(form.blck_cnt_cmt);
    for (const name of ["scoreDown", "scoreUp", "amount", "children"] as const) this[name] = Number(form[name] || 0);
    if (form.donate) this.amount = sumUnits(form.donate);
    this.commentTo = addressee(form, this.address);
    if (form.rating) this.rating = form.rating;
    if (form.myScore) this.myScore = form.myScore;
    if (form.deleted) this.deleted = true;
    this.id = form.id || form.txid || this.id;
    this.setTime(form.time, form.timeUpd);
  }

  import(form: object): void {
    this._import(form);
  }

  export() {
    const { id, message, url, images, info, scoreDown, scoreUp, myScore, deleted, amount, address, children } = this;
    const { postid, answerid, parentid, commentTo, blck_cmt_cnt, blck_cnt_cmt } = this;
    const facts = { scoreDown, scoreUp, myScore, deleted, amount, children, commentTo, blck_cmt_cnt, blck_cnt_cmt };
    return {
      id,
      postid,
      answerid,
      parentid,
      msgparsed: { message, url, images, info },
      address,
      ...facts,
      time: this.time.getTime() / 1000,
      timeUpd: this.timeUpd.getTime() / 1000,
    };
  }

  clone(): hComment {
    const copy = new hComment();
    copy._import(this.export());
    return copy;
  }

  /** Both times are in Unix seconds. A missing one stays unchanged. */
  setTime(time?: number, edited?: number): void {
    if (time) this.time = new Date(time * 1000);
    if (edited) this.timeUpd = new Date(edited * 1000);
  }

  my = (app: { user: { address: { value: string | null } } }): boolean =>
    Boolean(this.address) && this.address === app.user.address.value;

  /** Returns null if the user has already rated the comment. */
  upvote(value: number): CommentScore | null {
    if (this.myVal) return null;
    this.myScore = Number(value);
    return commentRating(this.id, this.address, value);
  }

  modFlag = (reason: number): ModFlag => flag(this.id, this.address, reason);

  /** Creates a record that deletes this comment. */
  delete(): Comment {
    const { id, parentid, answerid } = this;
    return Object.assign(new Comment(this.postid), { id, parentid, answerid, delete: true });
  }

  #preview = () => trimHtml(clean(this.message), PREVIEW_LENGTH);

  readonly renders = {
    text: (): string => cleanLine(this.message),
    preview: (): string => nl2br(trimrn(emojiPictures(this.#preview()))),
    /** Without pictures of emoji, for notifications. */
    previewEmojidis: (): string => nl2br(trimrn(this.#preview())),
  };

  social(app: SocialApp): ShareCard {
    const { address, images } = this;
    const body = this.renders.text();
    return {
      image: images[0] || app.hsdk?.userInfo.getShortForm(address)?.image,
      images,
      title: `Comment by ${nameOf(app, address)}`,
      html: { body, preview: preview(body, 160) },
      text: { body, preview: preview(body, 130) },
    };
  }
}
