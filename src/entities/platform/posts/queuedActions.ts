/** The reader's ratings and comments on their way to the chain: what the action queue has of them. */
import { onAccountChange } from "#entities/platform/accountChange";
import { loadedPlatform, loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/instance";
import type { Action, Comment, UpvoteShare } from "#entities/platform/legacy";

type PostActionKind = "upvoteShare" | "comment";

export interface PostActionEvent {
  kind: PostActionKind;
  /** The post. */
  txid: string;
  status: "sent" | "completed" | "rejected";
  /** Why it was rejected: a text of the queue, or a node's number. */
  code?: string | number;
  /** The text of a comment. */
  message?: string;
  /** A rating's stars. */
  value?: number;
}

const listeners = new Set<(event: PostActionEvent) => void>();
/** What was last told of each action. */
let told = new WeakMap<Action, PostActionEvent["status"]>();
let isFollowing = false;

onAccountChange(() => (told = new WeakMap()));

export const commentOf = (action: Action): Comment => action.object as unknown as Comment;
export const ratingOf = (action: Action): UpvoteShare => action.object as unknown as UpvoteShare;

/** Of the signed-in account, also those that wait for coins; none before the queue is there. */
export function queuedActions(kind: PostActionKind): Action[] {
  const address = signedInAddress();
  const account = address ? loadedPlatform()?.actions.getAccounts()[address] : undefined;
  return account?.getActions(kind, ({ isOnItsWay }) => isOnItsWay) ?? [];
}

export function emitPostAction(event: PostActionEvent): void {
  for (const listener of listeners) listener(event);
}

/** A refusal is none while the queue tries again, or may still see it arrive. */
function follow({ action, address }: { action: Action; address: string }): void {
  const kind = action.object.type;
  if ((kind !== "upvoteShare" && kind !== "comment") || address !== signedInAddress()) return;
  setTimeout(() => {
    const isRefused = !!action.rejected && !action.isOnItsWay; // known only after the queue has dealt with it
    const status = action.completed ? "completed" : isRefused ? "rejected" : "sent";
    if (told.get(action) === status || address !== signedInAddress()) return;
    told.set(action, status);
    const { postid, message } = commentOf(action);
    const { share, value } = ratingOf(action);
    const about = kind === "comment" ? { txid: postid, message: message.v } : { txid: share.v, value: Number(value.v) };
    emitPostAction({ kind, status, ...(isRefused && { code: action.rejected! }), ...about });
  });
}

/** Tells what becomes of the reader's ratings and comments. Returns how to stop. */
export function onPostAction(listener: (event: PostActionEvent) => void): () => void {
  listeners.add(listener);
  if (!isFollowing) {
    isFollowing = true;
    void loadPlatform().then(({ actions }) => {
      actions.on("action", follow);
      actions.on("actionFiltered", follow); // changes that another tab has made
    });
  }
  return () => void listeners.delete(listener);
}
