/** The user's ratings and comments in the action queue, and events about their progress. */
import { onAccountChange } from "#entities/platform/accountChange";
import { loadedPlatform, loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/legacyApp";
import type { Action, Comment, UpvoteShare } from "#entities/platform/legacy";

type PostActionKind = "upvoteShare" | "comment";

export interface PostActionEvent {
  kind: PostActionKind;
  /** The post. */
  txid: string;
  status: "sent" | "completed" | "rejected";
  /** Why it was rejected: a code of the queue or of a node. */
  code?: string | number;
  /** The text of a comment. */
  message?: string;
  /** The stars of a rating. */
  value?: number;
}

const listeners = new Set<(event: PostActionEvent) => void>();
/** The last event of each action. */
let reported = new WeakMap<Action, PostActionEvent["status"]>();
let isListening = false;

onAccountChange(() => (reported = new WeakMap()));

export const commentOf = (action: Action): Comment => action.object as unknown as Comment;
export const ratingOf = (action: Action): UpvoteShare => action.object as unknown as UpvoteShare;

/** Pending ones of the signed-in account. Empty while the platform client is not loaded. */
export function queuedActions(kind: PostActionKind): Action[] {
  const address = signedInAddress();
  const account = address ? loadedPlatform()?.actions.getAccounts()[address] : undefined;
  return account?.getActions(kind, ({ isOnItsWay }) => isOnItsWay) ?? [];
}

export function emitPostAction(event: PostActionEvent): void {
  for (const listener of listeners) listener(event);
}

/** The post that a comment or rating belongs to, and its text or stars. */
function detailsOf(action: Action): Pick<PostActionEvent, "txid" | "message" | "value"> {
  if (action.object.type === "comment") {
    const { postid, message } = commentOf(action);
    return { txid: postid, message: message.v };
  }
  const { share, value } = ratingOf(action);
  return { txid: share.v, value: Number(value.v) };
}

/** Reports a rejection only when it is final: the queue may try again, or the transaction may still be mined. */
function reportProgress({ action, address }: { action: Action; address: string }): void {
  const kind = action.object.type;
  if ((kind !== "upvoteShare" && kind !== "comment") || address !== signedInAddress()) return;
  setTimeout(() => {
    const isRefused = !!action.rejected && !action.isOnItsWay; // final only after the queue has dealt with it
    const status = action.completed ? "completed" : isRefused ? "rejected" : "sent";
    if (reported.get(action) === status || address !== signedInAddress()) return;
    reported.set(action, status);
    emitPostAction({ kind, status, ...(isRefused && { code: action.rejected! }), ...detailsOf(action) });
  });
}

/**
 * Calls the listener when one of the user's ratings or comments is sent, completed or rejected. Returns a function that
 * removes it.
 */
export function onPostAction(listener: (event: PostActionEvent) => void): () => void {
  listeners.add(listener);
  if (!isListening) {
    isListening = true;
    void loadPlatform().then(({ actions }) => {
      actions.on("action", reportProgress);
      actions.on("actionFiltered", reportProgress); // for changes of other tabs
    });
  }
  return () => void listeners.delete(listener);
}
