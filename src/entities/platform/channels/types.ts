/** An entry of a channel's feed. */
export interface FeedPost {
  txid: string;
  /** "share" for most; others are kinds of the social network. */
  type: string;
  caption: string;
  message: string;
  /** Unix seconds. */
  time: number;
  height: number;
  scoreSum: number;
  scoreCnt: number;
  comments: number;
  images?: string[];
  url?: string;
  tags?: string[];
  settings?: Record<string, unknown>;
}

/** An account of the social network that the reader follows. */
export interface Channel {
  address: string;
  name: string;
  avatar: string;
  lastContent: FeedPost | null;
}
