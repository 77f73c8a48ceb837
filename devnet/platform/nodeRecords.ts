/** Profiles, posts and comments in the format that nodes return. */
import type { Chain } from "./chain.ts";
import type { Entry, Profile } from "./socialNetwork.ts";

/** Nodes return the texts of posts percent-encoded. */
export const encoded = (text: unknown) =>
  encodeURIComponent(typeof text === "string" ? text : JSON.stringify(text ?? ""));
const sumOf = (ratings: { value: number }[]) => ratings.reduce((sum, { value }) => sum + value, 0);

export function profileRecord({ social }: Chain, { address, id, regdate, hash, data }: Profile) {
  const [subscribes, subscribers, blocking] = [
    social.followedBy(address),
    social.followersOf(address),
    social.blockedBy(address),
  ];
  // nodes spell the field "adddress"
  const people = { subscribes: subscribes.map((adddress) => ({ adddress, private: "0" })), subscribers, blocking };
  const counts = {
    subscribes_count: subscribes.length,
    subscribers_count: subscribers.length,
    blockings_count: blocking.length,
  };
  return { ...data, address, id, regdate, hash, reputation: social.reputationOf(address), ...people, ...counts };
}

export function postRecord({ social }: Chain, { id, address, time, height, kind, data }: Entry, reader?: string) {
  const ratings = social.ratings(id);
  return {
    txid: id,
    address,
    type: kind,
    time,
    height,
    c: encoded(data.c),
    m: encoded(data.m),
    u: encoded(data.u),
    i: data.i ?? [],
    t: data.t ?? [],
    s: data.s ?? {},
    l: data.l,
    repost: data.txidRepost || undefined,
    scoreSum: sumOf(ratings),
    scoreCnt: ratings.length,
    comments: social.commentsOf(id).length,
    myVal: ratings.find((rating) => rating.address === reader)?.value,
  };
}

export function commentRecord({ social }: Chain, { id, address, time, data }: Entry, reader?: string) {
  const ratings = social.ratings(id);
  return {
    id,
    postid: data.postid,
    parentid: data.parentid ?? "",
    answerid: data.answerid ?? "",
    address,
    time,
    msg: data.msg,
    scoreUp: ratings.filter(({ value }) => value > 0).length,
    scoreDown: ratings.filter(({ value }) => value < 0).length,
    myScore: ratings.find((rating) => rating.address === reader)?.value,
  };
}
