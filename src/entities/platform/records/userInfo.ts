import type { ChainRecord } from "./chainRecord";
import { display, type Display } from "./displays";
import { growingList, textField, type OnChange } from "./fields";
import { isInline, uploadOne, type UploadingApp } from "./images";
import { page, signedInAddress } from "./page";

const MAX_NAME_LENGTH = 20;
/** Reserved for the platform's own accounts. */
const PLATFORM_WORDS = ["halvora", "merelin"];

/** A user's profile, with the public keys for encrypted chats. Every edit publishes a complete new one. */
export class UserInfo implements ChainRecord {
  readonly type = "userInfo";
  on: { change?: OnChange } = {};
  readonly #changed: OnChange = (name, value) => this.on.change?.(name, value);

  readonly name = textField("name", this.#changed);
  readonly site = textField("site", this.#changed);
  readonly language = textField("language", this.#changed);
  readonly about = textField("about", this.#changed);
  /** A URL, or the picture itself until it is uploaded. */
  readonly image = textField("image", this.#changed);
  /** Further addresses for payments. */
  readonly addresses = growingList<object>("addresses", this.#changed);
  /** The address of the referrer. */
  readonly ref = textField("ref", this.#changed);
  readonly keys = growingList<string>("keys", this.#changed);

  off(name: "change"): void {
    delete this.on[name];
  }

  validation(): string | false {
    if (this.name.v.length > MAX_NAME_LENGTH) return "namelength";
    if (page.app?.platform?.whiteList?.includes(signedInAddress() ?? "")) return false;
    const letters = this.name.v.toLowerCase().replace(/[^a-z]/g, "");
    return PLATFORM_WORDS.find((word) => letters.includes(word)) ?? false;
  }

  serialize(): string {
    const { name, site, language, about, image, ref } = this;
    return [name.v, site.v, language.v, about.v, image.v, JSON.stringify(this.addresses.v), ref.v, this.keys.v].join(
      "",
    );
  }

  export(stored?: boolean): object {
    const [name, language, about, site] = [this.name.v, this.language.v, this.about.v, this.site.v];
    const [image, ref] = [this.image.v, this.ref.v];
    const addresses = JSON.stringify(this.addresses.v);
    const keys = this.keys.v.join(",");
    if (stored) return { type: this.type, name, about, site, language, image, addresses, ref, keys };
    return { n: name, l: language, a: about, s: site, i: image, b: addresses, r: ref, k: keys };
  }

  import(form: any): void {
    this.name.set(form.n || form.name);
    this.language.set(form.l || form.language);
    this.about.set(form.a || form.about);
    this.site.set(form.s || form.site);
    this.image.set(form.i || form.image);
    this.addresses.set(JSON.parse(form.b || form.addresses || "[]"));
    this.ref.set(form.r || form.ref);
    this.keys.set((form.k || form.keys || "").split(","));
  }

  checkloaded(): boolean {
    return isInline(this.image.v);
  }

  uploadImage(app: UploadingApp, done: (error?: unknown) => void): Promise<void> {
    return uploadOne(this.image.v, app, (address) => this.image.set(address), done, "avatar");
  }

  clear(): void {
    for (const field of [this.image, this.name, this.language, this.about, this.site, this.addresses]) field.set(null);
  }

  /** The record has no relations to other people, so they are marked as loaded: views would request them otherwise. */
  alias(txid = ""): Display {
    const loaded = { subscribes_loaded: true, subscribers_loaded: true, blocking_loaded: true };
    return display(this.type, this.export(), { ...loaded, txid });
  }
}
