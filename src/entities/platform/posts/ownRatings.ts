/** What the reader has rated, and rating itself. */
import { onAccountChange } from "../accountChange";
import { loadPlatform } from "../appInitializer";
import { batched } from "./batch";
import { queuedActions, ratingOf, signedInAddress } from "./queuedActions";
import { submit } from "./submit";

const BATCH_MS = 50;

let wantsUpdate = false;
const newBatch = () =>
  batched(BATCH_MS, async (txids) => {
    const update = wantsUpdate;
    wantsUpdate = false;
    const { hsdk } = await loadPlatform();
    const ratings = (await hsdk?.myScore.load(txids, [], update)) ?? {};
    return (txid: string): number | undefined => ratings[txid]?.value;
  });
let askForRating = newBatch();
onAccountChange(() => (askForRating = newBatch()));

/** The reader's rating that is on its way to the chain. */
export function pendingRating(txid: string): number | null {
  const queued = queuedActions("upvoteShare").find((action) => ratingOf(action).share.v === txid);
  return queued ? Number(ratingOf(queued).value.v) : null;
}

/** The reader's rating, also one that is on its way; nothing when there is none or nobody could tell. */
export async function loadMyPostScore(txid: string, update = false): Promise<number | null> {
  const address = signedInAddress();
  if (!address || !txid) return null;
  wantsUpdate ||= update;
  try {
    const rating = await askForRating(txid);
    if (address !== signedInAddress()) return null;
    return rating == null ? pendingRating(txid) : Number(rating);
  } catch (error) {
    console.warn("[appInit] loadMyPostScore batch error:", error);
    return address === signedInAddress() ? pendingRating(txid) : null;
  }
}

/**
 * True when the rating is queued: while the account's coins are being confirmed, that may take minutes. `onPostAction`
 * tells what becomes of it.
 */
export const submitUpvote = (txid: string, value: number): Promise<boolean> =>
  submit("upvoteShare", txid, async ({ hsdk }, address) => {
    await hsdk!.node.shares.getbyid([txid], () => {});
    const post = hsdk!.share.get(txid);
    if (!post) throw new Error("post not loaded");
    const record = post.upvote(value);
    if (!record) throw "actions_rated";
    return (actions) => actions.addAction(address, record as never);
  });
