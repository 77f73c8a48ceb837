import { makeid } from "#entities/platform/lib/random";
import type { ChainRecord } from "./chainRecord";
import { display, type Display } from "./displays";
import { listField, textField } from "./fields";
import { fingerprint } from "./fingerprint";
import { Observable } from "./observable";
import { isInline, uploadOne, type UploadingApp } from "./images";

/** A titled list of posts. With `aliasid`, an edit of an earlier one. */
export class Collection extends Observable implements ChainRecord {
  readonly type = "collection";
  /** Identifies the record while it is being edited. */
  readonly internalid = makeid();
  /** The collection that this record edits. */
  aliasid = "";

  readonly caption = textField("caption", this.changed);
  /** For an editing view only. */
  readonly message = textField("message", this.changed);
  readonly language = textField("language", this.changed);
  readonly contentIds = listField<string>("contentIds", this.changed);
  readonly image = textField("image", this.changed);

  readonly #ownLanguage: string;

  constructor(language = "") {
    super();
    this.#ownLanguage = language;
    this.language.v = language;
  }

  typeop = (): string => this.type;
  optstype = (): string => this.type;
  ustate = (): string => (this.aliasid ? "" : this.type);

  validation(): string | false {
    if (!this.language.v) return "language";
    if (!this.image.v) return "image";
    if (!this.contentIds.v.length) return "contentIds";
    return this.caption.v ? false : "caption";
  }

  serialize = (): string => [this.contentIds.v, this.language.v, this.caption.v, this.image.v].join("");
  shash = (): string => fingerprint(this.serialize());

  export(): object {
    const [c, i, l, contentIds] = [this.caption.v, this.image.v, this.language.v, this.contentIds.get()];
    return { type: this.type, c, i, l, txidEdit: this.aliasid, contentIds, s: "" };
  }

  import(form: any): void {
    this.caption.set(form.c || form.caption);
    this.image.set(form.i || form.image);
    this.language.set(form.l || form.language || "en");
    this.contentIds.set(form.contentIds);
    if (form.txidEdit) this.aliasid = form.txidEdit;
  }

  checkloaded = (): boolean => isInline(this.image.v);

  uploadImages(app: UploadingApp, done: () => void): Promise<void> {
    return uploadOne(
      this.image.v,
      app,
      (address) => this.image.set(address),
      () => done(),
    );
  }

  clear(): void {
    for (const field of [this.caption, this.message, this.image, this.contentIds]) field.set(null);
    this.language.set(this.#ownLanguage);
    this.aliasid = "";
  }

  alias(txid = this.aliasid): Display {
    return display(this.type, this.export(), { txid });
  }
}
