import type { ChainRecord } from "./chainRecord";
import { display, type Display } from "./displays";
import { textField, valueField } from "./fields";
import { fingerprint } from "./fingerprint";
import { Observable } from "./observable";
import { isInline, uploadOne, type UploadingApp } from "./images";

/** Empty while the user has not chosen. */
export type Switch = boolean | "";

export const readSwitch = (value: unknown): Switch => (typeof value === "boolean" ? value : "");

const readNumber = (value: unknown) => (value && !Number.isNaN(Number(value)) ? (value as number | string) : 0);

/** The settings are sent as JSON in the field `d`. Invalid JSON counts as empty. */
export function readSettings(form: any): Record<string, any> {
  const { d } = form ?? {};
  if (typeof d !== "string") return d ?? {};
  try {
    return JSON.parse(d) ?? {};
  } catch {
    return {};
  }
}

/** Public settings of an account. */
export class Settings extends Observable implements ChainRecord {
  readonly type = "accSet";
  /** The post that is pinned in the profile. */
  readonly pin = textField("pin", this.changed);
  readonly monetization = valueField<Switch>("monetization", "", this.changed, readSwitch);
  /** The price of a paid subscription, or 0. */
  readonly paidsubscription = valueField<number | string>("paidsubscription", "", this.changed, readNumber);
  /** The URL of the cover picture, or the picture itself until it is uploaded. */
  readonly cover = textField("cover", this.changed);

  typeop = (): string => this.type;
  optstype = (): string => this.type;
  ustate = (): string => this.type;
  validation = () => false as const;

  serialize(): string {
    const [pin, monetization] = [this.pin.v, this.monetization.v];
    return JSON.stringify({ pin, monetization, paidsubscription: this.paidsubscription.v, cover: this.cover.v });
  }

  shash = (): string => fingerprint(this.serialize());

  export(stored?: boolean): object {
    const d = this.serialize();
    return stored ? { type: this.type, d } : { d };
  }

  import(form?: object): void {
    const { pin, monetization, paidsubscription, cover } = readSettings(form);
    this.pin.set(pin);
    this.monetization.set(monetization);
    this.paidsubscription.set(paidsubscription);
    this.cover.set(cover);
  }

  checkloaded = (): boolean => isInline(this.cover.v);

  uploadImage(app: UploadingApp, done: (error?: unknown) => void): Promise<void> {
    return uploadOne(this.cover.v, app, (address) => (this.cover.v = address), done);
  }

  clear = (): void => this.import();

  alias = (): Display => display("settings", this.export(true));
}
