/** An entry of a channel's feed. */
export interface FeedPost {
  txid: string;
  /** Usually "share"; the social network has more kinds. */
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

/** An account of the social network that the user follows. */
export interface Channel {
  address: string;
  name: string;
  avatar: string;
  lastContent: FeedPost | null;
}
