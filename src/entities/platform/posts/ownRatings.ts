/** The user's own ratings of posts: loading and sending them. */
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/legacyApp";
import { legacy } from "#entities/platform/legacy";
import { batched } from "#entities/platform/lib/batch";
import { queuedActions, ratingOf } from "./queuedActions";
import { submit } from "./submit";
import type { KnownRating } from "#entities/platform/sdk/index";

const BATCH_MS = 50;

/** Posts whose rating the nodes have returned. The queue completes its action only later. */
const published = new Set<string>();
const answers = new Map<string, Promise<KnownRating | undefined>>();

const fetchRating = batched(BATCH_MS, async (txids) => {
  const ratings = await (await loadPlatform()).hsdk.myScore.load(txids);
  return (txid: string): KnownRating | undefined => ratings[txid];
});
onAccountChange(() => {
  published.clear();
  answers.clear();
});

/** A rating that is still in the action queue: the nodes don't count it yet. */
export function pendingRating(txid: string): number | null {
  if (published.has(txid)) return null;
  const queued = queuedActions("upvoteShare").find((action) => ratingOf(action).share.v === txid);
  return queued ? Number(ratingOf(queued).value.v) : null;
}

/**
 * The user's rating of a post, as the nodes have it. Null when there is none or no node responds. An answer is cached;
 * `update` requests it again.
 */
export async function loadMyPostScore(txid: string, update = false): Promise<KnownRating | null> {
  const address = signedInAddress();
  if (!address || !txid) return null;
  const request = (!update && answers.get(txid)) || fetchRating(txid);
  answers.set(txid, request);
  try {
    const rating = await request;
    if (!rating || address !== signedInAddress()) return null;
    published.add(txid);
    return rating;
  } catch (error) {
    console.warn("[appInit] loadMyPostScore batch error:", error);
    if (answers.get(txid) === request) answers.delete(txid);
    return null;
  }
}

/**
 * True once the rating is queued. While the account's coins await confirmations, sending may take minutes: `onPostAction`
 * reports how it ends.
 */
export const submitUpvote = (txid: string, value: number): Promise<boolean> =>
  submit({ kind: "upvoteShare", txid }, async ({ hsdk }, address) => {
    const { [txid]: known } = await hsdk.myScore.load([txid]);
    if (known) throw "actions_rated";
    const rating = new legacy.UpvoteShare!();
    rating.share.set(txid);
    rating.value.set(value);
    return (actions) => actions.addAction(address, rating);
  });
