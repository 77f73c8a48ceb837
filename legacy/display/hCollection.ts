/*
 * Turns collection data from several sources into one object for pages, and back into plain data
 * or an editing record. `_import` is the way in for parsed text and clones alike, and it replaces
 * missing texts with defaults instead of keeping old values. `export` gives a form that `_import`
 * reads again, which `clone` relies on. `social` builds the sharing card from the cleaned texts in
 * `renders`.
 */
import { Collection } from "#entities/platform/records/collection";
import { Observable } from "#entities/platform/records/observable";
import { checkIfAllowedImage } from "../lib/index";
import { readPublished, type Published } from "./published";
import { nameOf, type ShareCard, type SocialApp } from "./shareCard";
import { cleanLine } from "./texts";

/** A collection of posts as pages display it. */
export class hCollection extends Observable implements Published {
  readonly type = "collection";
  override on = {};
  message = "";
  caption = "";
  image = "";
  txid = "";
  language = "";
  contentIds: string[] = [];
  time = new Date();
  _time?: unknown;
  /** Set by the older client for collections from its own storage. */
  ___temp: unknown = false;
  address = "";
  deleted = false;
  edit?: boolean;
  txidEdit?: string;
  temp: unknown = null;

  /** Accepts a node's answer, a stored record or an export. */
  _import(form: any): void {
    this.message = form.message || "";
    this.caption = form.c || form.caption || "";
    this.contentIds = form.contentIds || [];
    this.language = form.l || form.language || "en";
    // A picture that fails the check is dropped silently, so the collection then counts as having
    // none.
    const image = form.i || form.image || "";
    this.image = checkIfAllowedImage(image) ? image : "";
    readPublished(this, form);
  }

  import(text: string): void {
    this._import(JSON.parse(text));
  }

  export() {
    const { message, caption, image, language, deleted, address, txid, txidEdit, edit, ___temp, time } = this;
    const facts = { deleted, address, txid, txidEdit, edit, ___temp };
    const contentIds = [...this.contentIds];
    // `time` is exported in Unix seconds, so 1500 ms becomes 1.5. `_time` falls back to the Date
    // object itself.
    const times = { _time: this._time || time, time: time.getTime() / 1000 };
    return { message, caption, image, language, contentIds, ...facts, ...times };
  }

  clone(): hCollection {
    const copy = new hCollection();
    copy._import(this.export());
    return copy;
  }

  /** Creates a record that edits this collection. */
  alias(): Collection {
    const record = new Collection();
    record.import(this);
    // Assigned after the import, so that these values win over what it has set. The record shares
    // this object's Date.
    return Object.assign(record, { aliasid: this.txid, time: this.time });
  }

  readonly renders = {
    caption: (text?: string): string => cleanLine(text || this.caption),
    message: (text?: string): string => cleanLine(text || this.message),
  };

  social(app: SocialApp): ShareCard {
    const { image, caption, renders, address } = this;
    // The caption serves as the preview, so the message isn't shortened here.
    const texts = { body: renders.message(), preview: renders.caption() };
    return {
      image,
      files: image ? [image] : [],
      title: `${app.localization?.e("collectionby") ?? "Collection by"} ${nameOf(app, address)}`,
      html: texts,
      text: { ...texts, title: caption },
    };
  }
}
