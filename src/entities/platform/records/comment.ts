import type { ChainRecord } from "./chainRecord";
import { display, type Display } from "./displays";
import { listField, textField, valueField, type OnChange } from "./fields";
import { isInline, uploadAll, type UploadingApp } from "./images";

const MAX_MESSAGE_LENGTH = 915;
const MAX_IMAGES = 10;

export interface Donation {
  address: string;
  /** Coins. */
  amount: number;
}

interface Content {
  message: string;
  url: string;
  images: string[];
  info: string;
}

/** A comment on a post. With the `id` of an earlier comment, an edit of it, and with `delete` too, its deletion. */
export class Comment implements ChainRecord {
  readonly type = "comment";
  readonly ustate = "comment";
  id = "";
  /** The top-level comment that this one belongs to. */
  parentid = "";
  /** The comment that this one replies to. */
  answerid = "";
  delete = false;

  on: { change?: OnChange } = {};
  readonly #changed: OnChange = (name, value) => this.on.change?.(name, value);

  readonly message = textField("message", this.#changed);
  readonly url = textField("url", this.#changed);
  readonly images = listField<string>("images", this.#changed, MAX_IMAGES);
  readonly info = textField("info", this.#changed);
  readonly donate = listField<Donation>("donate", this.#changed);
  /** Kept for an editing view only. */
  readonly amount = valueField<number>("amount", 0, this.#changed);
  readonly fees = valueField<number>("fees", 0, this.#changed);

  constructor(public postid = "") {}

  off(name: "change"): void {
    delete this.on[name];
  }

  typeop(): string {
    if (!this.id) return "comment";
    return this.delete ? "commentDelete" : "commentEdit";
  }

  validation(): string | false | null {
    if (this.delete && this.id) return false;
    if (!this.images.v.length && !this.url.v && !this.message.v) return "content";
    return this.message.v.length > MAX_MESSAGE_LENGTH ? "messagelength" : null;
  }

  #content(): Content {
    return { message: this.message.v, url: this.url.v, images: this.images.v, info: this.info.v };
  }

  serialize(): string {
    const content = this.delete ? "" : JSON.stringify(this.#content());
    return this.postid + content + this.parentid + this.answerid;
  }

  export(stored?: boolean): object {
    const content = stored ? { msgparsed: this.#content() } : { msg: JSON.stringify(this.#content()) };
    return {
      postid: this.postid,
      answerid: this.answerid,
      parentid: this.parentid,
      ...(this.delete ? { delete: true } : content),
      ...(this.id && { id: this.id }),
      ...(this.donate.v.length && { donate: this.donate.v }),
      ...(stored && { type: this.type }),
    };
  }

  import(form: any): void {
    this.postid = form.postid;
    this.answerid = form.answerid ?? "";
    this.parentid = form.parentid ?? "";
    const content: Partial<Content> = form.msg ? JSON.parse(form.msg) : (form.msgparsed ?? {});
    this.message.set(content.message);
    this.url.set(content.url);
    this.images.set(content.images);
    this.info.set(content.info);
    this.donate.set(form.donate);
    this.id = form.txid || form.id || "";
    this.delete = Boolean(form.delete);
  }

  checkloaded(): string | undefined {
    return this.images.v.find(isInline);
  }

  async uploadImages(app: UploadingApp, done: () => void): Promise<void> {
    this.images.set(await uploadAll(app, this.images.v));
    done();
  }

  alias(): Display {
    const { id, postid } = this;
    return display(this.type, this.export(true), { id, postid, ...(this.delete && { deleted: true }) });
  }

  clear(): void {
    for (const field of [this.message, this.images, this.url, this.donate, this.fees]) field.set(null);
    this.delete = false;
  }
}
