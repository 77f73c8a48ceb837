/** Puts a rating or comment into the action queue. */
import { loadPlatform, type AppInitializer } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/legacyApp";
import type { Actions } from "#entities/platform/legacy";
import { getCachedPost } from "./postCache";
import { emitPostAction, type PostActionEvent } from "./queuedActions";
import { requireUnchanged } from "./verifyPost";

/** Without coins the action would stay in the queue for hours, and then fail. */
async function requireCoins(actions: Actions, address: string): Promise<void> {
  const account = actions.addAccount(address);
  if (account.actualBalance().total > 0) return;
  if (!(await account.loadUnspents())) throw "actions_inputs_not_updated";
  if (account.actualBalance().total <= 0) throw "actions_noinputs";
}

/**
 * `prepare` returns a function that queues the action. It is not called if the account has changed in the meantime.
 * False on failure.
 */
export async function submit(
  about: Pick<PostActionEvent, "kind" | "txid" | "message">,
  prepare: (platform: AppInitializer, address: string) => Promise<(actions: Actions) => unknown>,
  seen = getCachedPost(about.txid),
): Promise<boolean> {
  const address = signedInAddress();
  if (!address) return false;
  let isQueued = false;
  try {
    const platform = await loadPlatform();
    if (!seen) throw "post not shown";
    await requireUnchanged(seen);
    const actions = platform.actions;
    const queue = await prepare(platform, address);
    await requireCoins(actions, address);
    if (address !== signedInAddress()) return false;
    isQueued = true; // from here on the events of the queue report a failure
    await queue(actions);
    return true;
  } catch (failure) {
    console.error(`[appInit] ${about.kind} not sent:`, failure);
    const code = typeof failure === "string" || typeof failure === "number" ? failure : undefined;
    if (!isQueued && address === signedInAddress()) emitPostAction({ ...about, status: "rejected", code });
    return false;
  }
}
