/*
 * Keeps items that may be encrypted and wraps each encrypted item's secret with one secret for the
 * collection, which the author derives from its hash. `set`, `add` and `remove` end in
 * `reencrypt`, which recalculates the hash and then wraps the secrets anew. `import` takes over
 * the stored hash and wrapped secrets unchanged, after which `decrypt` unwraps the secrets and
 * opens the items.
 */
import { multisha } from "../lib/multisha";
import { decrypt, encrypt } from "./cipher";
import { ContentItem, type ExportedItem, type ItemMeta } from "./item";

/**
 * The same hash must give the same secret each time, because reading derives it again. A null ends
 * up as an empty text, which the cipher refuses.
 */
export interface Author {
  address(): string;
  secret(hash: string): string | null;
}

interface CollectionItem {
  content: ContentItem;
  encryptedSecret: string | null;
}

interface ExportedCollection {
  meta: Record<MetaName, string>;
  hash: string;
  items: { content: ExportedItem | null; encryptedSecret: string | null }[];
}

const META = ["name", "description", "author"] as const;
type MetaName = (typeof META)[number];

/** A collection of encrypted items. Its secret decrypts the secrets of all items. */
export class Collection {
  readonly #author: Author;
  #meta: Record<MetaName, string>;
  #items: CollectionItem[] = [];
  /** The hash of the meta data and the number of items. It doesn't depend on their content. */
  #hash = "";

  constructor(author: Author) {
    this.#author = author;
    this.#meta = { name: "", description: "", author: author.address() };
  }

  async set(key: string, value: string): Promise<void> {
    const name = META.find((known) => known === key);
    if (!name) throw "metakey";
    this.#meta[name] = encodeURI(value);
    await this.reencrypt();
  }

  async add(data: string, meta?: ItemMeta, encryption?: boolean): Promise<void> {
    const content = this.#newItem();
    await content.add(data, meta, encryption);
    if (!content.data()) throw "dataempty";
    // Joined only after its own encryption: the hash is known by then, and the listener doesn't
    // cause an extra run of `reencrypt`.
    this.addtoitems({ content, encryptedSecret: null });
    await this.reencrypt();
  }

  async remove(hash: string): Promise<void> {
    this.removefromitems(hash)?.content.destroy();
    await this.reencrypt();
  }

  #newItem = () => new ContentItem((hash) => this.#author.secret(hash));

  find = (hash: string): CollectionItem | undefined => this.#items.find(({ content }) => content.hash() === hash);

  /**
   * Replaces an item with the same hash and puts the new one at the end. Secrets aren't wrapped
   * here, as an import brings its own; the listener does so when an item's encryption changes
   * later.
   */
  addtoitems(item: CollectionItem): void {
    this.removefromitems(item.content.hash());
    this.#items.push(item);
    item.content.clbks.encryption = { ...item.content.clbks.encryption, parent: () => this.reencrypt() };
  }

  removefromitems(hash: string): CollectionItem | undefined {
    const item = this.find(hash);
    if (item) this.#items = this.#items.filter((other) => other !== item);
    return item;
  }

  commonhash = (): string => this.#hash;

  commonhashcalc(): string {
    const { name, description, author } = this.#meta;
    // Positions stand in for the number of items: name A, description B and author C with two
    // items give ABC01. After `#empty` the text is empty, and so is the hash.
    const text = name + description + author + this.#items.map((_, position) => position).join("");
    this.#hash = text && multisha(text);
    return this.#hash;
  }

  async reencrypt(): Promise<void> {
    // The hash comes first, since the collection's secret depends on it. One more item changes the
    // hash and so outdates the secrets wrapped before.
    this.commonhashcalc();
    const updateSecret = async (item: CollectionItem) => {
      item.encryptedSecret = await this.encryptsecret(item.content);
    };
    await Promise.all(this.#items.map(updateSecret));
  }

  #ownSecret(): string {
    if (!this.#hash) throw "hash";
    return this.#author.secret(this.#hash) ?? "";
  }

  async encryptsecret(content: ContentItem): Promise<string | null> {
    const secret = this.#ownSecret();
    return content.encrypted() ? encrypt(this.#author.secret(content.hash()) ?? "", secret) : null;
  }

  async decryptsecret(encryptedSecret?: string | null, key?: string): Promise<string | null> {
    const secret = key || this.#ownSecret();
    if (!this.#hash) throw "hash";
    return encryptedSecret ? decrypt(encryptedSecret, secret) : null;
  }

  async decrypt(key?: string): Promise<void> {
    // For the author, the own secret is used even if a key is given. Items are opened in parallel,
    // so after a failure some may already be decrypted.
    const isOwn = this.#meta.author === this.#author.address();
    const decryptItem = async ({ content, encryptedSecret }: CollectionItem) => {
      if (!content.encrypted()) return;
      const secret = await this.decryptsecret(encryptedSecret, isOwn ? undefined : key);
      if (!secret) throw "encryptedSecret";
      await content.decrypt(secret);
    };
    await Promise.all(this.#items.map(decryptItem));
  }

  /** Returns the first error, or false. */
  validation(): string | false {
    const missing = META.find((name) => !this.#meta[name]);
    if (missing) return `meta.${missing}`;
    // An encrypted item needs a wrapped secret, and a plain one must not have any.
    const isWrong = ({ content, encryptedSecret }: CollectionItem) =>
      !content.data() || !content.hash() || content.encrypted() !== Boolean(encryptedSecret);
    return this.#items.some(isWrong) && "item";
  }

  async export(finalize = false): Promise<ExportedCollection> {
    const error = finalize && this.validation();
    if (error) throw error;
    const items = this.#items.map(({ content, encryptedSecret }) => ({
      content: content.export(finalize),
      encryptedSecret,
    }));
    return { meta: { ...this.#meta }, hash: this.#hash, items };
  }

  import({ meta, hash, items }: ExportedCollection): void {
    this.#empty();
    this.#meta = { name: meta.name, description: meta.description, author: meta.author };
    // Kept as stored: the secrets were wrapped under this hash, and another one would lead to a
    // different secret.
    this.#hash = hash;
    items.forEach((item) => this.addImport(item));
  }

  addImport({ content: exported, encryptedSecret }: ExportedCollection["items"][number]): void {
    const content = this.#newItem();
    if (exported) content.import(exported);
    this.addtoitems({ content, encryptedSecret: encryptedSecret ?? null });
  }

  #empty(): void {
    this.#meta = { name: "", description: "", author: "" };
    this.#items = [];
    this.#hash = "";
  }

  async destroy(): Promise<void> {
    this.#empty();
    // Without items there is nothing to wrap, so the empty hash doesn't raise an error.
    await this.reencrypt();
  }
}
