import { trim } from "#entities/platform/lib/text";
import { withTimeout } from "#shared/lib/async/timeout";
import type { ChainRecord } from "./chainRecord";
import { display, type Display } from "./displays";
import { listField, textField, valueField } from "./fields";
import { fingerprint } from "./fingerprint";
import { isInline, uploadAll, type UploadingApp } from "./images";
import { page } from "./page";
import { EXCHANGE_TAG, plannedTime, Post, type Article, type PostSettings } from "./post";
import { tagsField } from "./tags";

interface VideoApp {
  /** Checks videos on the platform's servers. */
  peertubeHandler?: { checkTranscoding(url: string): Promise<unknown> };
}

const MAX_IMAGES = 10;
/** The text that a post needs in addition to a link. */
const MIN_TEXT_WITH_LINK = 30;
const MAX_SIZE = 60_000;
const MAX_ARTICLE_SIZE = 120_000;
const CHECK_TIMEOUT_MS = 30_000;

const defaultSettings = (): PostSettings => ({ a: "", v: "", videos: [], image: "", f: "0", c: "" });

/** A post: a text, a link, a video, an article or a repost. With `aliasid`, an edit of an earlier one. */
export class Share extends Post implements ChainRecord {
  readonly type = "share";
  /** The post that this record edits. */
  aliasid = "";
  settings = defaultSettings();

  readonly caption = textField("caption", this.changed);
  readonly message = valueField<string | Article>("message", "", this.changed);
  readonly url = textField("url", (name, url) => {
    this.settings.image = ""; // the preview picture belongs to the old link
    this.changed(name, url);
  });
  readonly tags = tagsField(() => this.language.v, this.changed);
  readonly images = listField<string>("images", this.changed, MAX_IMAGES);
  readonly repost = textField("repost", this.changed);
  readonly language = textField("language", this.changed);
  readonly poll = {
    ...valueField<object>("poll", {}, this.changed),
    remove(): void {
      this.set(null);
    },
  };

  readonly #ownLanguage: string;

  constructor(language = "") {
    super();
    this.#ownLanguage = language;
    this.language.v = language;
  }

  protected parts() {
    return { url: this.url.v, tags: this.tags.v, settings: this.settings };
  }

  typeop(): string {
    if (this.itisvideo()) return "video";
    if (this.itisaudio()) return "audio";
    return this.itisarticle() ? "article" : "share";
  }

  optstype = (): string => this.typeop();

  ustate(): string {
    if (this.aliasid) return "";
    const operation = this.typeop();
    return operation === "share" ? "post" : operation;
  }

  validation(): string | false {
    const { message, caption, repost, tags, url } = this;
    const isMedia = this.itisvideo() || this.itisaudio();
    if (!message.v && !caption.v && !repost.v) return "message";
    if (!this.language.v) return "language";
    if (isMedia && !caption.v) return "videocaption";
    if (url.v && !isMedia && !this.images.v.length && this.#saysLittle()) return "url";
    if (Number(this.settings.t) === 1) return "ntime1";
    if (!tags.v.length && !repost.v) return "tags";
    if (this.hasexchangetag() && (tags.v.length > 1 || repost.v || url.v)) return `${EXCHANGE_TAG}_tag`;
    return false;
  }

  #saysLittle(): boolean {
    const { message, caption, url } = this;
    if (typeof message.v !== "string") return false;
    return trim((trim(message.v) + trim(caption.v)).replace(url.v, () => "")).length < MIN_TEXT_WITH_LINK;
  }

  serialize(): string {
    const { url, caption, message, tags, images, aliasid, repost } = this;
    const text = this.itisarticle() ? JSON.stringify(message.v) : message.v;
    return [url.v, caption.v, text, tags.v.join(","), images.v.join(","), aliasid, repost.v].join("");
  }

  shash = (): string => fingerprint(this.serialize() + this.repost.v);

  export(stored?: boolean): object {
    const [caption, message, url, language] = [this.caption.v, this.message.v, this.url.v, this.language.v];
    const [tags, images, settings, poll] = [this.tags.get(), this.images.v, { ...this.settings }, { ...this.poll.v }];
    const others = { txidEdit: this.aliasid, txidRepost: this.repost.v };
    if (stored) return { type: this.type, caption, message, url, tags, images, settings, language, ...others, poll };
    return { c: caption, m: message, u: url, p: poll, t: tags, i: images, s: settings, l: language, ...others };
  }

  import(form: any): void {
    const settings = form.s || form.settings;
    if (settings) this.settings = { ...settings };
    this.caption.set(form.c || form.caption);
    this.url.set(form.u || form.url);
    this.tags.set(form.t || form.tags || undefined);
    this.message.set(form.m || form.message);
    this.images.set(form.i || form.images);
    this.repost.set(form.r || form.txidRepost || form.repost);
    this.language.set(form.l || form.language || "en");
    this.poll.set(form.p || form.poll);
    if (form.txidEdit) this.aliasid = form.txidEdit;
  }

  checkloaded = (): string | undefined => this.images.v.find(isInline);

  async uploadImages(app: UploadingApp, done: () => void): Promise<void> {
    this.images.set(await uploadAll(app, this.images.v));
    done();
  }

  /** Whether the video is ready on its server. The queue waits for `callback`, so it is called in any case. */
  async canSend(app: VideoApp, callback: (may: boolean) => void): Promise<void> {
    if (!this.itisvideo()) return callback(true);
    let isReady: unknown = false;
    try {
      isReady = await withTimeout(app.peertubeHandler!.checkTranscoding(this.url.v), CHECK_TIMEOUT_MS, "video check");
    } catch (error) {
      console.warn("[share] the video could not be checked:", error);
    }
    callback(Boolean(isReady));
  }

  delayed = (): Date | null => plannedTime(this.settings);

  /** Pictures that are not uploaded yet do not count. */
  size(): number {
    return JSON.stringify(this.export()).replace(/base64(?:,|%2C)[^ ",]*/g, "fileinb64").length;
  }

  sizelimit = (): number => (this.itisarticle() && !page.testhalvora ? MAX_ARTICLE_SIZE : MAX_SIZE);

  clear(): void {
    for (const field of [this.message, this.images, this.url, this.caption, this.repost]) field.set(null);
    this.tags.set();
    this.language.set(this.#ownLanguage);
    this.aliasid = "";
    this.settings = Object.fromEntries(Object.keys(this.settings).map((name) => [name, null]));
  }

  alias(txid = this.aliasid): Display {
    return display(this.type, this.export(true), { txid });
  }
}
