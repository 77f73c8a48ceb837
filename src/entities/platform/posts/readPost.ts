/** Reads posts from the answers of nodes: single ones, and the entries of a feed. */
import { asRecord, readNumber, readText, readTexts, type NodeRecord } from "#entities/platform/nodeFields";
import type { Post } from "./types";

const TRANSACTION_ID = /^[\da-f]{64}$/;

/** Fields have short or long names. */
const readContent = (payload: NodeRecord) => ({
  caption: readText(payload.c ?? payload.caption),
  message: readText(payload.m ?? payload.message),
  url: readText(payload.u ?? payload.url),
  images: readTexts(payload.i ?? payload.images),
  tags: readTexts(payload.t ?? payload.tags),
  settings: asRecord(payload.s ?? payload.settings),
});

/** The post's fields may be nested one level deeper. */
const payloadOf = (record: NodeRecord): NodeRecord =>
  [record.msg, record.p].map(asRecord).find((inner) => Object.keys(inner).length) ?? record;

const firstNumber = (...values: unknown[]): number => readNumber(values.find((value) => value !== undefined));

/** A reference is the id of the reposted post, or a record that holds it. */
const idIn = (reference: unknown): string => {
  const { v, txid } = asRecord(reference);
  return String(typeof reference === "string" ? reference : (v ?? txid)).toLowerCase();
};

/** Null for a deleted post. */
export function readPost(record: NodeRecord, txid: string, payload = payloadOf(record)): Post | null {
  if (record.deleted || payload.deleted) return null;
  const { repost, relayedBy, share } = record;
  const references = [repost, payload.repost, payload.r, relayedBy, share, payload.relayedBy];
  const found = references.map(idIn).find((id) => TRANSACTION_ID.test(id));
  return {
    txid,
    address: String(record.address ?? payload.address ?? ""),
    ...readContent(payload),
    time: firstNumber(record.time, payload.time),
    scoreSum: firstNumber(record.scoreSum, record.score, payload.scoreSum, payload.score),
    scoreCnt: firstNumber(record.scoreCnt, record.scnt, payload.scoreCnt, payload.scnt),
    ...(found ? { repost: found } : Boolean(repost || payload.repost) && { repostUnresolved: true }),
  };
}
