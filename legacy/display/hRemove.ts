import { Observable } from "#entities/platform/records/observable";
import { Remove } from "#entities/platform/records/remove";

/** The deletion of a post or collection, as pages display it. */
export class hRemove extends Observable {
  readonly type = "contentDelete";
  override on = {};
  /** The id of the deleted content. */
  txidEdit = "";
  s = "";

  isEmpty = (): boolean => !this.txidEdit && !this.s;

  _import(form: any): void {
    this.txidEdit = form.txidEdit || this.txidEdit;
    this.s = form.s || this.s;
  }

  import(text: string): void {
    this._import(JSON.parse(text));
  }

  export = () => ({ txidEdit: this.txidEdit, ...(this.s && { s: this.s }) });

  alias(): Remove {
    const record = new Remove();
    record.import(this);
    return record;
  }
}
