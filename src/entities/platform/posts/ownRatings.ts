/** What the reader has rated, and rating itself. */
import { onAccountChange } from "../accountChange";
import { loadPlatform } from "../appInitializer";
import { signedInAddress } from "../instance";
import { batched } from "./batch";
import { queuedActions, ratingOf } from "./queuedActions";
import { submit } from "./submit";

const BATCH_MS = 50;

/** Posts whose rating the nodes have told: the queue notices later that it has arrived. */
const arrived = new Set<string>();
const answers = new Map<string, Promise<number | undefined>>();

let wantsUpdate = false;
const newBatch = () =>
  batched(BATCH_MS, async (txids) => {
    const update = wantsUpdate;
    wantsUpdate = false;
    const { hsdk } = await loadPlatform();
    const ratings = (await hsdk.myScore.load(txids, [], update)) ?? {};
    return (txid: string): number | undefined => ratings[txid]?.value;
  });
let askForRating = newBatch();
onAccountChange(() => {
  arrived.clear();
  answers.clear();
  askForRating = newBatch();
});

/** The reader's rating on its way to the chain: the nodes don't count it yet. */
export function pendingRating(txid: string): number | null {
  if (arrived.has(txid)) return null;
  const queued = queuedActions("upvoteShare").find((action) => ratingOf(action).share.v === txid);
  return queued ? Number(ratingOf(queued).value.v) : null;
}

/**
 * What the nodes have of the reader's rating; nothing when there is none or nobody could tell. Each post is asked for once,
 * unless the caller wants to know anew.
 */
export async function loadMyPostScore(txid: string, update = false): Promise<number | null> {
  const address = signedInAddress();
  if (!address || !txid) return null;
  wantsUpdate ||= update;
  const asked = (!update && answers.get(txid)) || askForRating(txid);
  answers.set(txid, asked);
  try {
    const rating = await asked;
    if (rating == null || address !== signedInAddress()) return null;
    arrived.add(txid);
    return Number(rating);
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
  submit({ kind: "upvoteShare", txid }, async ({ actions, hsdk }, address) => {
    await hsdk.node.shares.getbyid([txid], () => {});
    const post = hsdk.share.get(txid);
    if (!post) throw new Error("post not loaded");
    const record = post.upvote(value);
    if (!record) throw "actions_rated";
    record.address.set((await actions.provenOutputs.author(txid)) ?? post.address); // a node could name anybody
    return (actions) => actions.addAction(address, record as never);
  });
