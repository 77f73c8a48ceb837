import type { ChainRecord } from "./chainRecord";
import { display, type Display } from "./displays";

const REQUIRED = ["id", "address", "description", "name", "scope"] as const;

/** Registers a mini-app of the platform. With the `hash` of an earlier registration, changes that one. */
export class Miniapp implements ChainRecord {
  readonly type = "miniapp";
  id: string | null = null;
  hash: string | null = "";
  /** The owner. */
  address = "";
  name = "";
  scope = "";
  tscope = "";
  description = "";
  tags: string[] = [];

  typeop(): string {
    return this.type;
  }

  validation(): string | false {
    return REQUIRED.find((name) => !this[name]) ?? (this.tags.length ? false : "tags");
  }

  #content() {
    const { name, scope, tscope, description, tags, id } = this;
    return { s1: JSON.stringify({ n: name, s: scope, ts: tscope || "", d: description, t: tags }), s2: id };
  }

  serialize(): string {
    return [this.address, this.hash, ...Object.values(this.#content())].join("");
  }

  export(stored?: boolean): object {
    if (stored) return { ...this, hash: this.hash || null, tscope: this.tscope || "" };
    return { s1: this.address, ...(this.hash && { s2: this.hash }), p: this.#content() };
  }

  import(form: any): void {
    for (const name of ["address", "name", "scope", "tscope", "id", "description"] as const)
      this[name] = form[name] || "";
    this.hash = form.hash || null;
    this.tags = form.tags || [];
  }

  alias(): Display {
    return display(this.type, this);
  }
}
