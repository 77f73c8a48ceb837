/** What the reader has rated, and rating itself. */
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/instance";
import { legacy } from "#entities/platform/legacy";
import { batched } from "#entities/platform/lib/batch";
import { queuedActions, ratingOf } from "./queuedActions";
import { submit } from "./submit";
import type { KnownRating } from "#entities/platform/sdk/index";

const BATCH_MS = 50;

/** Posts whose rating the nodes have told: the queue notices later that it has arrived. */
const arrived = new Set<string>();
const answers = new Map<string, Promise<KnownRating | undefined>>();

const askForRating = batched(BATCH_MS, async (txids) => {
  const ratings = await (await loadPlatform()).hsdk.myScore.load(txids);
  return (txid: string): KnownRating | undefined => ratings[txid];
});
onAccountChange(() => {
  arrived.clear();
  answers.clear();
});

/** The reader's rating on its way to the chain: the nodes don't count it yet. */
export function pendingRating(txid: string): number | null {
  if (arrived.has(txid)) return null;
  const queued = queuedActions("upvoteShare").find((action) => ratingOf(action).share.v === txid);
  return queued ? Number(ratingOf(queued).value.v) : null;
}

/**
 * What the nodes have of the reader's rating; nothing when there is none or nobody could tell. Each post is asked for until that is
 * sure, and then only if the caller wants to know anew.
 */
export async function loadMyPostScore(txid: string, update = false): Promise<KnownRating | null> {
  const address = signedInAddress();
  if (!address || !txid) return null;
  const asked = (!update && answers.get(txid)) || askForRating(txid);
  answers.set(txid, asked);
  try {
    const rating = await asked;
    if (!rating || address !== signedInAddress()) return null;
    arrived.add(txid);
    return rating;
  } catch (error) {
    console.warn("[appInit] loadMyPostScore batch error:", error);
    if (answers.get(txid) === asked) answers.delete(txid);
    return null;
  }
}

/**
 * True when the rating is queued: while the account's coins are being confirmed, that may take minutes. `onPostAction`
 * tells what becomes of it.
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
