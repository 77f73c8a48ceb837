/** What a post of the social network and its comments look like, once read from a node's answer. */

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
  /** The id of the reposted post. Its words are loaded by that: nobody has signed a copy. */
  repost?: string;
  /** Reposts something that could not be read. */
  repostUnresolved?: true;
}

export interface PostComment {
  id: string;
  postid: string;
  /** The comment under which it stands, and the one that it replies to; empty when there is none. */
  parentid: string;
  answerid: string;
  address: string;
  message: string;
  /** Unix seconds. */
  time: number;
  scoreUp: number;
  scoreDown: number;
  /** How the reader has rated it. */
  myScore?: number;
}
