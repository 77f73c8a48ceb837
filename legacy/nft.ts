/** Encrypted collections of content. The messenger does not load this script. Its functions may also be called with `new`. */
import { bytesToHex } from "@noble/hashes/utils.js";
import { decrypt, encrypt } from "./encryptedCollection/cipher";
import { Collection, type Author } from "./encryptedCollection/collection";
import { ContentItem } from "./encryptedCollection/item";
import type { Platform } from "./corvel/platform";
import { multisha, secretFor } from "./lib/multisha";

/** An empty collection. */
function content() {
  return { items: [], meta: {}, import: () => {} };
}

function instance(platform: Platform) {
  const keys = platform.app.user.keys?.();
  const privateKey = keys?.privateKey ? bytesToHex(keys.privateKey) : "";
  const author: Author = {
    address: () => platform.sdk.address.hvra()?.address ?? "",
    secret: (hash) => (hash ? secretFor(privateKey, hash) : null),
  };
  return { ...author, create: () => new Collection(author), content };
}

export const NFT = {
  crypto: { multisha, secret: secretFor, content: { encrypt, decrypt } },
  contentItem: function contentItem({ secret }: Author) {
    return new ContentItem(secret);
  },
  create: function create(author: Author) {
    return new Collection(author);
  },
  content,
  instance,
};

Object.assign(globalThis, { NFT });
