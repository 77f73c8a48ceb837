import { trimrn } from "#entities/platform/lib/text";
import { checkIfAllowedImage, videoImage } from "../lib/index";
import { plannedTime, Post, type Article, type PostSettings } from "#entities/platform/records/post";
import { Share } from "#entities/platform/records/share";
import type { ComplainShare, ModFlag, UpvoteShare } from "#entities/platform/records/smallRecords";
import { readPublished, type Published } from "./published";
import { complaint, flag, rating } from "./reactions";
import { nameOf, type ShareCard, type SocialApp } from "./shareCard";
import { clean, cleanLine, preview } from "./texts";

/** A shorter message is used as the title if the post has none. */
const MAX_TITLE_LENGTH = 100;
const VISIBILITY = ["sub", "reg", "paid"] as const;

/** Published by the older client and the phone shell. */
const shell = globalThis as {
  edjsHTML?: new (parsers: null, app: SocialApp) => { text(article: Article): string };
  cordova?: unknown;
  plugins?: { socialsharing?: unknown };
};

const isArticleBody = (message: string | Article): message is Article => typeof message !== "string";

/** A post, as pages display it. */
export class hShare extends Post implements Published {
  readonly type = "share";
  override on = {};

  url = "";
  tags: string[] = [];
  message: string | Article = "";
  caption = "";
  images: string[] = [];
  txid = "";
  id?: string;
  /** The id of the reposted post. */
  repost = "";
  language = "";
  poll: object = {};
  time = new Date();
  _time?: unknown;
  /** Set by the older client for posts from its own storage. */
  ___temp: unknown = false;
  /** When it was saved on this device. */
  downloadedDate?: Date;
  /** The number of comments, or the comments themselves. */
  comments: number | { txid: string }[] = 0;
  lastComment: string | null = null;
  reposted = 0;
  score = 0;
  scnt = 0;
  /** The user's own rating. */
  myVal?: number;
  address = "";
  deleted = false;
  edit?: boolean;
  txidEdit?: string;
  /** Set by the action queue: `temp` for sent but unconfirmed posts, `relay` for posts that are not sent yet. */
  temp: unknown = null;
  relay?: boolean;
  readonly default = { a: ["cm", "i", "u", "p"], v: "p", videos: [], image: "a", f: "0", c: "" };
  settings: PostSettings = { a: "", v: "", videos: [], image: "", f: "0", t: "0", c: "" };

  protected parts = () => this;

  /** Accepts a node's answer, a stored record or an export. A single picture or tag may come without a list. */
  _import(form: any): void {
    for (const name of ["i", "t"]) if (form[name] && !Array.isArray(form[name])) form[name] = [form[name]];
    this.settings = form.s || form.settings || {};
    this.message = form.m || form.message || "";
    this.caption = form.c || form.caption || "";
    this.tags = form.t || form.tags || [];
    this.url = form.u || form.url || "";
    this.poll = form.p || form.poll || {};
    this.language = form.l || form.language || "en";
    this.images = (form.i || form.images || []).filter(checkIfAllowedImage);
    this.repost = form.r || form.repost || form.txidRepost || "";
    readPublished(this, form, ["comments", "reposted"]);
    if (form.myVal) this.myVal = Number(form.myVal);
    if (form.scoreSum) this.score = Number(form.scoreSum);
    if (form.scoreCnt) this.scnt = Number(form.scoreCnt);
    if (form.lastComment) this.lastComment = form.lastComment.id || form.lastComment;
  }

  import(text: string): void {
    this._import(JSON.parse(text));
  }

  export() {
    const { deleted, address, txid, comments, repost, txidEdit, edit, ___temp, lastComment } = this;
    const facts = { deleted, address, txid, comments, repost, txidEdit, edit, ___temp };
    return {
      m: this.message,
      c: this.caption,
      u: this.url,
      t: [...this.tags],
      i: [...this.images],
      s: { ...this.settings },
      l: this.language,
      p: this.poll,
      scoreCnt: this.scnt,
      scoreSum: this.score,
      ...facts,
      ...(lastComment && { lastComment }),
      _time: this._time || this.time,
      time: this.time.getTime() / 1000,
    };
  }

  clone(): hShare {
    const copy = new hShare();
    copy._import(this.export());
    return copy;
  }

  /** Creates a record that edits this post. */
  alias(): Share {
    const record = new Share();
    record.import(this);
    return Object.assign(record, { aliasid: this.txid, time: this.time });
  }

  /** Returns null if the user has already rated the post. */
  upvote = (value: number): UpvoteShare | null => (this.myVal ? null : rating(this.txid, this.address, value));
  complain = (reason: string | number): ComplainShare => complaint(this.txid, reason);
  modFlag = (reason: number): ModFlag => flag(this.txid, this.address, reason);

  /** The group that may see the post, or null if everybody may. */
  visibility(): (typeof VISIBILITY)[number] | "any" | null {
    const { f } = this.settings;
    return f && f !== "0" ? (VISIBILITY[Number(f) - 1] ?? "any") : null;
  }

  /** The time for which the user's own post is scheduled. */
  delayed = (): Date | null => (this.temp || this.relay ? plannedTime(this.settings) : null);

  isEmpty = (): boolean => !this.message && !this.caption && !this.tags.length && !this.images.length && !this.url;

  findComment = (id: string): { txid: string } | undefined =>
    Array.isArray(this.comments) ? this.comments.find(({ txid }) => txid === id) : undefined;

  #text = () => (isArticleBody(this.message) ? "" : this.message);
  #isTitle = (caption?: string) => !caption && !this.caption && this.#text().length < MAX_TITLE_LENGTH;

  readonly renders = {
    captionclear: (caption?: string): string => caption || this.caption,
    caption: (caption?: string, message?: string): string => {
      if (caption || this.caption) return trimrn(caption || this.caption);
      return this.#isTitle() ? trimrn(message || this.#text()) : "";
    },
    message: (caption?: string, message?: string): string =>
      this.#isTitle(caption) ? "" : trimrn(message || this.#text()),
    messagec: (): string => this.caption || trimrn(this.#text()),
    text: (text?: string): string => cleanLine(text || this.renders.messagec()),
  };

  /** On phones, the whole article is shared. */
  #articleText(app: SocialApp): string | undefined {
    const Renderer = shell.cordova && shell.plugins?.socialsharing ? shell.edjsHTML : undefined;
    if (!Renderer || !isArticleBody(this.message)) return undefined;
    return `${this.caption}\n\n${new Renderer(null, app).text(this.message)}`;
  }

  social(app: SocialApp): ShareCard {
    const { caption, images, renders, url } = this;
    const [text, html] = [renders.text(), clean(renders.messagec())];
    const body = this.#articleText(app) ?? text;
    return {
      image: (url && videoImage(url)) || images[0],
      files: images,
      title: `${app.localization?.e("postby") ?? "Post by"} ${nameOf(app, this.address)}`,
      html: { body: html, preview: preview(html, 160) },
      text: { body, preview: preview(text, 130), title: caption },
    };
  }
}
