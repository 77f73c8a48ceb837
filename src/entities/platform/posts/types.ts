export interface Post {
  /** The post's transaction. */
  txid: string;
  /** The author's address; empty when unknown. */
  address: string;
  caption: string;
  message: string;
  url: string;
  images: string[];
  tags: string[];
  /** As the author's client wrote them; `v` "a" marks an article. */
  settings: Record<string, unknown>;
  /** Unix seconds. */
  time: number;
  /** Sum and number of ratings from 1 to 5. */
  scoreSum: number;
  scoreCnt: number;
  /** The id of the reposted post, which is loaded separately. */
  repost?: string;
  /** It is a repost, but the id of the other post could not be read. */
  repostUnresolved?: true;
}

export interface PostComment {
  id: string;
  postid: string;
  /** The top-level comment that it belongs to, and the comment that it replies to. Empty when there is none. */
  parentid: string;
  answerid: string;
  address: string;
  message: string;
  /** Unix seconds. */
  time: number;
  scoreUp: number;
  scoreDown: number;
  /** The user's own rating. */
  myScore?: number;
}
