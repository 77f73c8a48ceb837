/** A record of the social network, such as a post or profile. The client sends it together with a transaction that has its hash. */
export interface ChainRecord {
  kind: string;
  data: Record<string, any>; // each kind has its own fields
}

/** Concatenates values. A missing one is empty, and a list is separated by commas. */
const joined = (...values: unknown[]) => values.map((value) => String(value ?? "")).join("");
const post = ({ data }: ChainRecord) =>
  joined(
    data.u,
    data.c,
    isArticle(data) ? JSON.stringify(data.m) : data.m,
    data.t,
    data.i,
    data.txidEdit,
    data.txidRepost,
  );
const comment = ({ data }: ChainRecord) => joined(data.postid, data.msg, data.parentid, data.answerid);
const byAddress = ({ data }: ChainRecord) => joined(data.address);
const isArticle = (data: ChainRecord["data"]) => typeof data.m === "object" && data.m !== null;

/** For each kind, the text whose hash is in the transaction. */
const hashTexts: Record<string, (record: ChainRecord) => string> = {
  userInfo: ({ data }) => joined(data.n, data.s, data.l, data.a, data.i, data.b, data.r, data.k),
  share: post,
  video: post,
  audio: post,
  article: post,
  comment,
  commentEdit: comment,
  commentDelete: ({ data }) => joined(data.postid, data.parentid, data.answerid),
  upvoteShare: ({ data }) => joined(data.share, data.value),
  cScore: ({ data }) => joined(data.commentid, data.value),
  subscribe: byAddress,
  subscribePrivate: byAddress,
  unsubscribe: byAddress,
  blocking: byAddress,
  unblocking: byAddress,
  contentDelete: ({ data }) => joined(data.txidEdit),
  accSet: ({ data }) => joined(data.d),
  accDel: () => "",
  complainShare: ({ data }) => `${data.share}_${data.reason}`,
  contentBoost: ({ data }) => joined(data.content),
  modFlag: ({ data }) => joined(data.s2, data.s3, data.i1),
  modVote: ({ data }) => joined(data.s2, data.i1),
  collection: ({ data }) => joined(data.contentIds, data.l, data.c, data.i),
  miniapp: ({ data }) => joined(data.s1, data.s2, data.p?.s1, data.p?.s2),
  vdlaccount: ({ data }) => joined(data.s1, data.p?.s4),
  vdloffer: ({ data: { s1, s2, p = {} } }) => joined(s1, s2, p.s1, p.s2, p.s3, p.s4, p.s5, p.s6, p.s7, p.i1),
};

/** The text whose hash must be in the record's transaction. Undefined for an unknown kind. */
export function hashText(record: ChainRecord): string | undefined {
  return Object.hasOwn(hashTexts, record.kind) ? hashTexts[record.kind](record) : undefined;
}
