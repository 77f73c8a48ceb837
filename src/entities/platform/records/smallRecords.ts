/** The small actions of the social network: following, blocking, rating, complaining, voting, boosting, leaving. */
import type { ChainRecord } from "./chainRecord";
import { plainField, type Field } from "./fields";

/** A missing value leaves the field as it is. */
function setIfPresent(field: Field<any>, value: unknown): void {
  if (value) field.set(value);
}

/** A record that contains nothing but an account. */
abstract class AddressRecord implements ChainRecord {
  abstract readonly type: string;
  readonly address = plainField("");

  validation = () => (this.address.v ? false : "address");
  serialize = () => this.address.v;

  export(stored?: boolean): object {
    return stored ? { type: this.type, vsaddress: this.address.v } : { address: this.address.v };
  }

  import(form: any): void {
    setIfPresent(this.address, form.vsaddress || form.address);
  }
}

export class Subscribe extends AddressRecord {
  readonly type = "subscribe";
}

/** Follows with notifications. */
export class SubscribePrivate extends AddressRecord {
  readonly type = "subscribePrivate";
}

export class Unsubscribe extends AddressRecord {
  readonly type = "unsubscribe";

  override export(stored?: boolean): object {
    return stored ? super.export(true) : { type: this.type, address: this.address.v };
  }
}

export class Blocking extends AddressRecord {
  readonly type = "blocking";
}

export class Unblocking extends AddressRecord {
  readonly type = "unblocking";
}

/** A rating of a post, or of a mini-app. */
export class UpvoteShare implements ChainRecord {
  readonly type = "upvoteShare";
  readonly ustate = "score";
  readonly share = plainField("");
  /** The author. */
  readonly address = plainField("");
  readonly value = plainField<number | "">("");

  validation = () => (this.share.v && this.value.v ? false : "share");
  serialize = () => `${this.share.v}${this.value.v}`;
  opreturn = () => `${this.address.v} ${this.value.v}`;

  export(stored?: boolean): object {
    const rating = { share: this.share.v, value: this.value.v };
    return stored ? { type: this.type, ...rating, vsaddress: this.address.v } : rating;
  }

  import(form: any): void {
    setIfPresent(this.share, form.share);
    setIfPresent(this.value, form.value);
    setIfPresent(this.address, form.vsaddress);
  }
}

/** A rating of a comment. In the older client's scripts, the class name begins with a Cyrillic letter: see legacy/kit.ts. */
export class CommentScore implements ChainRecord {
  readonly type = "cScore";
  readonly ustate = "comment_score";
  readonly comment = plainField("");
  /** The author. */
  readonly address = plainField("");
  readonly value = plainField(0);

  validation = () => (this.comment.v && this.address.v ? false : "comment");
  serialize = () => `${this.comment.v}${this.value.v}`;
  opreturn = () => `${this.address.v} ${this.value.v}`;

  export(stored?: boolean): object {
    const rating = { commentid: this.comment.v, value: String(this.value.v) };
    return stored ? { type: this.type, ...rating, vsaddress: this.address.v } : rating;
  }

  import(form: any): void {
    setIfPresent(this.comment, form.commentid);
    setIfPresent(this.value, Number(form.value));
    setIfPresent(this.address, form.vsaddress);
  }
}

/** The node and the storage use the same names for its fields. */
abstract class PlainRecord implements ChainRecord {
  abstract readonly type: string;
  abstract validation(): string | false;
  abstract serialize(): string;

  #fields = () => Object.entries(this).filter((entry): entry is [string, Field<any>] => typeof entry[1] === "object");

  export(stored?: boolean): object {
    const values = Object.fromEntries(this.#fields().map(([name, field]) => [name, field.v]));
    return stored ? { type: this.type, ...values } : values;
  }

  import(form: any): void {
    for (const [name, field] of this.#fields()) if (form[name] || form[name] === 0) field.set(form[name]);
  }
}

export class ComplainShare extends PlainRecord {
  readonly type = "complainShare";
  readonly share = plainField("");
  readonly reason = plainField<string | number>("");

  validation = () => (!this.share.v && "share") || (!this.reason.v && "reason");
  serialize = () => `${this.share.v}_${this.reason.v}`;
}

/** Reports content to the moderators. */
export class ModFlag extends PlainRecord {
  readonly type = "modFlag";
  /** The content. */
  readonly s2 = plainField("");
  /** Its author's address. */
  readonly s3 = plainField("");
  /** The reason. */
  readonly i1 = plainField<string | number>("");

  validation = () => (!this.s3.v && "address") || (!this.i1.v && "reason");
  serialize = () => `${this.s2.v}${this.s3.v}${this.i1.v}`;
}

/** A juror's verdict, 0 or 1. */
export class ModVote extends PlainRecord {
  readonly type = "modVote";
  /** The case. */
  readonly s2 = plainField("");
  readonly i1 = plainField<string | number>("");

  validation = () => (!this.s2.v && "jury") || (!["0", "1"].includes(String(this.i1.v)) && "verdict");
  serialize = () => `${this.s2.v}${this.i1.v}`;
}

/** Burns coins to show content more often. */
export class ContentBoost implements ChainRecord {
  readonly type = "contentBoost";
  readonly ustate = "contentBoost";
  /** Coins. */
  readonly amount = plainField<number | "">("");

  constructor(public txid = "") {}

  typeop = () => this.type;
  validation = () => (this.amount.v ? false : "amount");
  serialize = () => this.txid;

  /** The amount is stored too: without it a boost could not be sent after a reload. */
  export(stored?: boolean): object {
    return stored ? { type: this.type, content: this.txid, amount: this.amount.v } : { content: this.txid };
  }

  import(form: any): void {
    this.txid = form.content || form.txid || "";
    setIfPresent(this.amount, form.amount);
  }
}

export class DeleteAccount implements ChainRecord {
  readonly type = "accDel";

  typeop = () => this.type;
  validation = () => false as const;
  serialize = () => "";
  export = (stored?: boolean) => (stored ? { type: this.type } : {});
  import = () => {};
}
