/*
 * Holds one text with its type data and hash, and stores it plain or encrypted with a secret
 * derived from that hash. `add` takes a new text and passes it to `setEncryption`; `import`
 * restores stored data, which `decrypt` opens if it is encrypted. Listeners learn of encryption
 * and decryption and are awaited.
 */
import { multisha } from "../lib/multisha";
import { decrypt, encrypt } from "./cipher";

export interface ItemMeta {
  type: string;
  size?: number;
  name?: string;
}

export interface ExportedItem {
  data: string;
  decrypted?: string;
  meta: ItemMeta;
  encryption: boolean;
  hash: string;
}

type Listener = (item: ContentItem) => unknown;
const noMeta = (): ItemMeta => ({ type: "", size: 0, name: "" });

/** A text that may be encrypted with its own secret. */
export class ContentItem {
  readonly #secretFor: (hash: string) => string | null;
  #meta = noMeta();
  /** The stored text, encrypted or not. */
  #data: string | null = null;
  #plain: string | null = null;
  #isEncrypted = false;
  #hash = "";
  clbks: Record<string, Record<string, Listener>> = { encryption: {} };

  constructor(secretFor: (hash: string) => string | null) {
    this.#secretFor = secretFor;
  }

  async add(data: string, meta: Partial<ItemMeta> | null | undefined, encryption?: boolean): Promise<boolean> {
    if (!data) throw "emptydata";
    if (!meta?.type) throw "emptytype";
    this.#plain = data;
    this.#meta = { type: meta.type, size: meta.size ?? 0, name: meta.name ?? "" };
    // Calculated from the plain text, so it is the same whether the item is encrypted or not. It
    // must be set before the next step, which derives the secret from it.
    this.#hash = multisha(data, 10);
    return this.setEncryption(encryption);
  }

  async setEncryption(flag = false): Promise<boolean> {
    // Cleared first, so a failed encryption leaves no stored text behind and the collection's
    // validation refuses the item.
    this.#data = null;
    this.#isEncrypted = false;
    if (!this.#plain || !this.#hash) throw "unable";
    this.#isEncrypted = Boolean(flag);
    this.#data = flag ? await encrypt(this.#plain, this.#secretFor(this.#hash) ?? "") : this.#plain;
    // The collection wraps its secrets anew in this event, so the caller continues only when that
    // is done.
    await this.emit("encryption");
    return this.#isEncrypted;
  }

  /** A wrong secret sometimes returns garbage instead of failing, so the hash is checked. */
  async decrypt(secret: string): Promise<string | undefined> {
    if (this.#plain) return undefined;
    const plain = await decrypt(this.#data ?? "", secret);
    if (multisha(plain, 10) !== this.#hash) throw "hash";
    this.#plain = plain;
    await this.emit("decryption");
    return plain;
  }

  checkhash = (): boolean => multisha(this.#plain ?? "", 10) === this.#hash;

  export(finalize = false): ExportedItem | null {
    if (!this.#data) return null;
    // A draft keeps the readable text of an encrypted item, and a final export leaves it out. For
    // plain items, `data` already has it.
    const decrypted = this.#isEncrypted && !finalize ? (this.#plain ?? "") : "";
    return { data: this.#data, decrypted, meta: { ...this.#meta }, encryption: this.#isEncrypted, hash: this.#hash };
  }

  import({ hash, decrypted, data, encryption, meta }: ExportedItem): void {
    this.#hash = hash;
    this.#data = data;
    this.#isEncrypted = encryption;
    this.#meta = { ...meta };
    // A final export writes an empty text for encrypted items, which becomes null here: not
    // decrypted yet.
    this.#plain = encryption ? decrypted || null : data;
  }

  data = (): string | null => this.#data;
  hash = (): string => this.#hash;
  encrypted = (): boolean => this.#isEncrypted;
  decrypted = (): string | null => this.#plain;

  async emit(name: string): Promise<void> {
    await Promise.all(Object.values(this.clbks[name] ?? {}).map((listener) => listener(this)));
  }

  destroy(): void {
    // Without listeners, later events of this item no longer reach the collection.
    for (const name of Object.keys(this.clbks)) this.clbks[name] = {};
    this.#meta = noMeta();
    this.#data = null;
    this.#plain = null;
    this.#isEncrypted = false;
    this.#hash = "";
  }
}
