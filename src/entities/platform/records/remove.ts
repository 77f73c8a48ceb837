import type { ChainRecord } from "./chainRecord";
import { display, type Display } from "./displays";
import { plainField } from "./fields";
import { fingerprint } from "./fingerprint";
import { Observable } from "./observable";

/** Deletes a post or other content of the user. */
export class Remove extends Observable implements ChainRecord {
  readonly type = "contentDelete";
  /** The content. */
  readonly txidEdit = plainField("");

  typeop = (): string => this.type;
  optstype = (): string => this.type;
  ustate = (): string => this.type;
  validation = () => false as const;
  checkloaded = () => false as const;
  serialize = (): string => this.txidEdit.v || "";
  shash = (): string => fingerprint(this.serialize());

  export(stored?: boolean): object {
    const txidEdit = this.serialize();
    return stored ? { type: this.type, txidEdit } : { txidEdit };
  }

  import(form: any): void {
    this.txidEdit.set(form.txidEdit || "");
  }

  clear = (): void => void this.txidEdit.set("");

  alias = (): Display => display(this.type, this.export());
}
