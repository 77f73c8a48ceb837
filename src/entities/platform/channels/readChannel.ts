/** Reads channels and the entries of their feeds from the answers of nodes. */
import { asRecord, readNumber, readText, readTexts, type NodeRecord } from "#entities/platform/nodeFields";
import type { Channel, FeedPost } from "./types";

/** Fields have long or short names. */
export function readFeedPost(entry: NodeRecord): FeedPost {
  const images = entry.images ?? entry.i;
  const tags = entry.tags ?? entry.t;
  const url = readText(entry.url ?? entry.u);
  const settings = entry.settings ?? entry.s;
  return {
    txid: String(entry.txid ?? ""),
    type: String(entry.type ?? "share"),
    caption: readText(entry.caption ?? entry.c),
    message: readText(entry.message ?? entry.m),
    time: readNumber(entry.time),
    height: readNumber(entry.height),
    scoreSum: readNumber(entry.scoreSum),
    scoreCnt: readNumber(entry.scoreCnt),
    comments: readNumber(entry.comments),
    ...(Array.isArray(images) && { images: readTexts(images) }),
    ...(url && { url }),
    ...(Array.isArray(tags) && { tags: readTexts(tags) }),
    ...(settings != null && { settings: asRecord(settings) }),
  };
}

/** Null without an address or a name. */
export function readChannel(entry: NodeRecord): Channel | null {
  const { address, lastContent } = entry;
  const name = readText(entry.name);
  if (typeof address !== "string" || !address || !name) return null;
  const newest = asRecord(lastContent);
  const hasPost = newest.txid && !newest.deleted;
  return { address, name, avatar: readText(entry.avatar), lastContent: hasPost ? readFeedPost(newest) : null };
}
