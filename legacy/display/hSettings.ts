/*
 * Holds an account's public settings with a default for each missing one, and converts them to a
 * plain form, a copy or an editable record. Importing replaces the whole state: a setting that is
 * absent from the form is reset.
 */
import { readSettings, readSwitch, Settings, type Switch } from "#entities/platform/records/settings";

/** An account's public settings, as pages display them. */
export class hSettings {
  readonly type = "accSet";
  pin = "";
  monetization: Switch = "";
  paidsubscription: number | string = 0;
  address = "";
  cover = "";

  _import(form: any): void {
    const { pin, monetization, paidsubscription, address, cover } = readSettings(form);
    this.pin = pin || "";
    this.monetization = readSwitch(monetization);
    this.paidsubscription = paidsubscription || 0;
    this.address = address || "";
    this.cover = cover || "";
  }

  import(form: object): void {
    this._import(form);
  }

  export() {
    const { pin, monetization, address, cover, paidsubscription } = this;
    // The values are nested under `d`, and `clone` depends on `readSettings` accepting that form.
    return { d: { pin, monetization, address, cover, paidsubscription } };
  }

  alias(): Settings {
    const record = new Settings();
    record.import(this.export());
    return record;
  }

  clone(): hSettings {
    const copy = new hSettings();
    copy._import(this.export());
    return copy;
  }
}
