/** Tasks that load posts from the nodes for recommendations. */
import { bytesToHex } from "@noble/hashes/utils.js";
import { bitcoin } from "#entities/platform/chain/index";
import type { hShare } from "../../../../display/index";
import { makeid } from "../../../../lib/index";
import type { Platform } from "../../../platform";

export type TaskType = "users" | "tags";

export interface Task {
  id: string;
  type: TaskType;
  /** In seconds, by the chain's clock. */
  created: number;
  status: "created" | "processing" | "completed";
  /** The author whose related posts are wanted. */
  address?: string;
  tags?: string[];
  /** Identifies the tags, regardless of their order. */
  hash?: string;
  /** The ids of the loaded posts. */
  shares?: string[];
}

const COUNT = 15;
const [AUTHOR_DEPTH, TAGS_DEPTH] = [10_000, 7000];

export const newTask = (platform: Platform, type: TaskType, data: Partial<Task>): Task => ({
  created: platform.currentTime(),
  id: makeid(),
  status: "created",
  type,
  ...data,
});

export const hashOf = (tags: string[]): string => bytesToHex(bitcoin.crypto.hash256(JSON.stringify(tags.toSorted())));

/** The reason for a recommendation. */
export const infoOf = ({ id, type, address, tags }: Task): object =>
  type === "users" ? { address, lang: "all", task: id } : { lang: "all", tags, task: id };

/** Returns an empty list on errors. */
export function fetchPosts({ sdk }: Platform, { type, address, tags }: Task): Promise<hShare[]> {
  const { getrecomendedcontents, gettopfeed } = sdk.node.shares;
  const common = { count: COUNT, lang: "all" };
  return new Promise((resolve) => {
    if (type === "tags") return gettopfeed({ ...common, depth: TAGS_DEPTH, tagsfilter: tags }, resolve, "clear");
    const resolveWithOthers = (posts: hShare[]) => resolve(posts.filter((post) => post.address !== address));
    getrecomendedcontents({ ...common, depth: AUTHOR_DEPTH, contentAddress: address }, resolveWithOthers, "clear");
  });
}
