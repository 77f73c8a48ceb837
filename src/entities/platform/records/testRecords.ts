import { accountFromKey } from "../../../../devnet/accounts";
import { kits, type ChainRecord } from "./index";

const txid = "a".repeat(64);
/** The author of the rated content, and receiver of payments. */
export const { address } = accountFromKey("b2".repeat(32));
const picture = "https://images.example/1.png";
const followed = { address };

const values: Record<string, object> = {
  userInfo: { name: "Alice", about: "«Hi» 👋", image: picture, addresses: [{ a: 1 }], keys: Array(12).fill("key") },
  comment: { postid: txid, message: 'Say "hi"\n', images: [picture], parentid: txid },
  share: { caption: "Birds", message: "Привет", tags: ["a b", "c"], images: [picture], language: "ru", poll: { a: 1 } },
  collection: { caption: "Birds", image: picture, language: "en", contentIds: [txid, "b".repeat(64)] },
  contentDelete: { txidEdit: txid },
  accSet: { pin: txid, monetization: false, paidsubscription: 5, cover: picture },
  miniapp: { id: "app", address, name: "App", scope: "app.example", description: "An app", tags: ["x"] },
  vdlaccount: { address, tags: ["bikes"], geohash: "u33", radius: 5, safeDeal: { a: 1 } },
  vdloffer: { address, language: "en", caption: "Bike", description: "Red", tag: "bikes", geohash: "u33", price: 0.5 },
  transaction: { reciever: [{ address, amount: 1 }] },
  upvoteShare: { share: txid, address, value: 5 },
  cScore: { comment: txid, address, value: -1 },
  complainShare: { share: txid, reason: 3 },
  modFlag: { s2: txid, s3: address, i1: 2 },
  modVote: { s2: txid, i1: 0 },
  contentBoost: { txid, amount: 2 },
  subscribe: followed,
  subscribePrivate: followed,
  unsubscribe: followed,
  blocking: followed,
  unblocking: followed,
  accDel: {},
};

/** A record of that kind that may be sent. */
export function sampleOf(type: string, more: object = {}): ChainRecord {
  const record: any = new kits.c[type]();
  for (const [name, value] of Object.entries({ ...values[type], ...more })) {
    if (typeof record[name]?.set === "function") record[name].set(value);
    else record[name] = value;
  }
  return record;
}
