/** Posts of the social network with their comments and ratings. The caches are those of the signed-in account. */
export { loadPostComments, pendingComments, submitComment } from "./comments";
export { loadMyPostScore, pendingRating, submitUpvote } from "./ownRatings";
export { cachePost, getCachedPost, loadPost } from "./postCache";
export { onPostAction, type PostActionEvent } from "./queuedActions";
export { verifyPost, isSignedByAuthor } from "./verifyPost";
export type { Post, PostComment } from "./types";
