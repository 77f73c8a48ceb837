/*
 * Holds a profile for display and converts it from and to plain data. `_import` reads short or
 * long field names, `export` writes a form that `_import` reads again, and `clone` chains the two
 * before it links the copy to its original. The lists of related accounts belong to the parent
 * class but are filled here as well.
 */
import type { ModFlag } from "#entities/platform/records/smallRecords";
import { flag } from "./reactions";
import { Relations } from "./relations";
import type { ShareCard } from "./shareCard";
import { clean } from "./texts";

/** Fields that keep their value if the new data lacks them. */
const OPTIONAL_FIELDS = [
  "subscribes",
  "subscribers",
  "blocking",
  "recomendedSubscribes",
  "subscribes_count",
  "subscribers_count",
  "blockings_count",
  "likers_count",
  "blockers_count",
  "flags",
  "firstFlags",
  "content",
  "hash",
  "txid",
];

/** Parses the payment addresses. Lists may contain further lists as JSON. */
function readAddresses(text: string): object[] {
  const decoded: unknown = JSON.parse(text);
  // A list entry that decodes to text throws here, and the error passes up through the recursion,
  // so `_import` drops the whole list and not just this entry.
  if (decoded && typeof decoded === "string") throw new Error("a text in place of a list");
  if (!Array.isArray(decoded)) return [];
  // With `[{"a":1},"[{\"a\":2}]",5]` the first entry is kept, the second is parsed into a further
  // object and 5 is dropped, which gives one flat list of two objects.
  return decoded.flatMap((entry) => {
    if (typeof entry === "string") return readAddresses(entry);
    return typeof entry === "object" ? [entry] : [];
  });
}

/** A profile, as pages display it. */
export class hUserInfo extends Relations {
  readonly type = "userInfo";
  /** The `objectid` of the original, if this is a clone. */
  cloned?: string;

  id: number | string = 0;
  name = "";
  image = "";
  about = "";
  language = "";
  site = "";
  /** The address of the user whose invitation link was used. */
  ref = "";
  /** Public keys for encrypted messages. */
  keys: string[] = [];
  /** Addresses for payments. */
  addresses: object[] = [];
  txid = "";
  hash = "";
  regdate = new Date();
  trial = true;
  deleted = false;
  dev: unknown = false;
  temp: unknown = null;
  postcnt = 0;
  reputation = 0;
  rc = 0;
  bans: object = {};
  /** Complaints by their reason. */
  flags: object = {};
  firstFlags: object = {};
  content: object = {};
  recomendedSubscribes: unknown[] = [];
  likers_count = 0;
  blockers_count = 0;

  /** Accepts a node's answer, a stored record or an export. */
  _import(form: any): void {
    // A form that lacks one of these fields resets it, so partial data clears the name or image.
    // The address below keeps its old value instead.
    this.name = form.n || form.name || "";
    this.image = form.i || form.image || "";
    this.about = form.a || form.about || "";
    this.language = form.l || form.language || "";
    this.site = form.s || form.site || "";
    this.ref = form.r || form.ref || "";
    this.address = form.adr || form.address || this.address;
    this.id = form.id || "";
    const keys: string | string[] = form.k || form.keys || [];
    // `export` joins the keys with commas. Splitting an empty text gives one empty entry, which
    // the filter removes.
    this.keys = (typeof keys === "string" ? keys.split(",") : keys).filter(Boolean);
    try {
      this.addresses = readAddresses(form.b || form.addresses || "[]");
    } catch {
      this.addresses = [];
    }
    this.postcnt = form.postcnt || 0;
    this.reputation = form.reputation || 0;
    this.rc = form.rc || 0;
    this.bans = form.bans || {};
    this.deleted = form.deleted || false;
    this.dev = form.dev ?? false;
    this.temp = form.temp || null;
    if ("trial" in form) this.trial = form.trial;
    // Forms carry seconds and Date takes milliseconds: 1600000000 becomes 1600000000000.
    if (form.regdate) this.regdate = new Date(form.regdate * 1000);
    // A count of 0 is treated as lacking and leaves the old number, while an empty list is truthy
    // and replaces the old one.
    for (const name of OPTIONAL_FIELDS) if (form[name]) Object.assign(this, { [name]: form[name] });
    this.subscribes_loaded ||= Boolean(form.subscribes_loaded);
    this.subscribers_loaded ||= Boolean(form.subscribers_loaded);
    this.blocking_loaded ||= Boolean(form.blocking_loaded);
  }

  import(text: string): void {
    this._import(JSON.parse(text));
  }

  export() {
    const { image, rc, id, reputation, postcnt, dev, bans } = this;
    const { subscribes_loaded, subscribers_loaded, blocking_loaded } = this;
    const { subscribes_count, subscribers_count, blockings_count, likers_count, blockers_count } = this;
    const facts = { image, rc, id, reputation, postcnt, dev, bans };
    const loaded = { subscribes_loaded, subscribers_loaded, blocking_loaded };
    const counts = { subscribes_count, subscribers_count, blockings_count, likers_count, blockers_count };
    // Lists are copied because `_import` stores the references it gets; otherwise, adding a
    // relation to a clone would also change the original's list. The addresses become text since
    // `_import` parses them.
    return {
      n: this.name,
      a: this.about,
      l: this.language,
      s: this.site,
      r: this.ref,
      b: JSON.stringify(this.addresses),
      adr: this.address,
      k: this.keys.join(","),
      ...facts,
      ...loaded,
      ...counts,
      subscribes: [...this.subscribes],
      subscribers: [...this.subscribers],
      blocking: [...this.blocking],
      recomendedSubscribes: [...this.recomendedSubscribes],
      flags: { ...this.flags },
      firstFlags: { ...this.firstFlags },
      content: { ...this.content },
      regdate: this.regdate.getTime() / 1000,
    };
  }

  clone(): hUserInfo {
    const copy = new hUserInfo();
    copy._import(this.export());
    copy.cloned = this.objectid;
    // Requests still running for this profile also fill the copy, and lists that the copy loads
    // later are stored here too.
    this.share(copy);
    return copy;
  }

  social(): ShareCard {
    const { name, image, about } = this;
    const html = clean(about);
    return {
      image,
      images: [image],
      title: name,
      html: { body: html, preview: html },
      text: { body: about, preview: about },
    };
  }

  /**
   * An arrow property, so it keeps its `this` when passed on as a callback.
   */
  modFlag = (reason: number): ModFlag => flag(this.hash, this.address, reason);
}
