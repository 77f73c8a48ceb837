import type { ModFlag, UpvoteShare } from "#entities/platform/records/smallRecords";
import { flag, rating } from "./reactions";

/** A mini-app, as pages display it. */
export class hMiniapp {
  readonly type = "miniapp";
  id: string | null = null;
  /** The id of the transaction that registered it. */
  hash = "";
  /** The owner's address. */
  address = "";
  name = "";
  scope = "";
  tscope = "";
  description = "";
  tags: string[] = [];
  /** The user's own rating. */
  myVal?: number;

  /** Accepts a record, its stored form or a node's answer. */
  _import(form: any): void {
    for (const name of ["name", "scope", "tscope", "hash", "address", "description"] as const)
      this[name] = form[name] || "";
    this.id = form.id || null;
    this.tags = form.tags || [];
    this.address = form.s1 || this.address;
    this.hash = form.s2 || this.hash;
    if (form.p?.s1) {
      const { n, s, ts, d, t } = JSON.parse(form.p.s1);
      Object.assign(this, { name: n || "", scope: s || "", tscope: ts || "", description: d || "", tags: t || [] });
    }
    this.id = form.p?.s2 || this.id;
  }

  import(text: string): void {
    this._import(JSON.parse(text));
  }

  export() {
    const { name, scope, tscope, hash, id, address, description, tags } = this;
    return { name, scope, tscope, hash, id, address, description, tags: [...tags] };
  }

  modFlag = (reason: number): ModFlag => flag(this.hash, this.address, reason);

  /** Returns null if the user has already rated it. */
  upvote = (value: number): UpvoteShare | null => (this.myVal ? null : rating(this.hash, this.address, value));
}
