/** Ratings of posts. All components that show the same post share its state, until the account changes. */
import { computed, reactive } from "vue";
import { onAccountChange } from "#entities/platform/accountChange";
import {
  getCachedPost,
  loadMyPostScore,
  onPostAction,
  pendingRating,
  submitUpvote,
  type Post,
} from "#entities/platform/posts/index";
import { refusalKey } from "#entities/platform/refusal";
import { translate } from "#shared/i18n/index";
import { warnBeforeUnload } from "#shared/lib/interaction/unloadWarning";
import { useToast } from "#shared/lib/page/toast";

interface Scores {
  /** Sum and number of the ratings on the chain. */
  sum: number;
  count: number;
  own: number | null;
  /** The user's rating that is not on the chain yet. */
  pending: number | null;
  /** Set once the numbers are known, so that an older copy of the post doesn't replace them. */
  isSeeded: boolean;
}

const scoresByPost = reactive(new Map<string, Scores>());
onAccountChange(() => scoresByPost.clear());

function scoresOf(txid: string): Scores {
  if (!scoresByPost.has(txid)) scoresByPost.set(txid, { sum: 0, count: 0, own: null, pending: null, isSeeded: false });
  return scoresByPost.get(txid)!;
}

function seed(scores: Scores, post: Post | null): void {
  if (!post || scores.isSeeded) return;
  const { scoreSum: sum, scoreCnt: count } = post;
  Object.assign(scores, { sum, count, isSeeded: true });
}

/** Adds the pending rating to the numbers once it is on the chain. */
function addPending(scores: Scores): void {
  if (!scores.pending) return;
  scores.sum += scores.pending;
  scores.count += 1;
  scores.own = scores.pending;
  scores.pending = null;
}

async function loadOwn(txid: string, update = false): Promise<void> {
  const scores = scoresOf(txid);
  const own = await loadMyPostScore(txid, update);
  if (own?.value === scores.pending) addPending(scores); // otherwise the rating on the chain is from another device
  if (own) scores.own = own.value;
  else scores.pending ??= pendingRating(txid);
}

/** Called when a rating is on the chain. It may have been sent before the page was loaded, for a post that is not shown. */
async function onRatingMined(txid: string, value = 0): Promise<void> {
  const scores = scoresOf(txid);
  if (!scores.pending) {
    await loadOwn(txid); // if the nodes return the rating already, the post's numbers include it
    seed(scores, getCachedPost(txid));
    if (!scores.own) scores.pending = value;
  }
  addPending(scores);
}

onPostAction(({ kind, txid, status, code, value }) => {
  if (kind !== "upvoteShare") return;
  const scores = scoresOf(txid);
  if (status === "completed") void onRatingMined(txid, value);
  else if (status === "sent" && !scores.own) scores.pending ??= pendingRating(txid);
  if (status !== "rejected") return;
  scores.pending = null;
  const reason = refusalKey(code) ?? (code ? "postPlayer.ratingRestricted" : "wallet.operationFailed");
  useToast().toast(translate(reason), "error");
  void loadOwn(txid, true); // the user may have rated on another device
});

export function usePostScores(txid: string) {
  const scores = scoresOf(txid);
  seed(scores, getCachedPost(txid));
  const myScore = computed(() => scores.pending ?? scores.own);
  const totalVotes = computed(() => scores.count + (scores.pending ? 1 : 0));
  const averageScore = computed(() => (scores.sum + (scores.pending ?? 0)) / (totalVotes.value || 1));
  const hasVoted = computed(() => !!scores.pending || !!scores.own);

  /** Returns false if the user has rated already, since a rating is final. */
  function submitVote(value: number): boolean {
    if (hasVoted.value) return false;
    scores.pending = value;
    const allowUnload = warnBeforeUnload(() => true); // until the rating is in the queue
    void submitUpvote(txid, value).then(allowUnload);
    return true;
  }

  /** `isOpened` loads the user's rating again, which may have been made on another device meanwhile. */
  async function load(isOpened = false): Promise<void> {
    seed(scores, getCachedPost(txid));
    await loadOwn(txid, isOpened && !scores.own);
  }

  return {
    myScore,
    averageScore,
    totalVotes,
    hasVoted,
    /** The rating is not on the chain yet. */
    isSubmitting: computed(() => !!scores.pending),
    load,
    /** Replaces the numbers when a proxy has returned false ones. */
    correct(post: Post): void {
      scores.isSeeded = false;
      seed(scores, post);
    },
    submitVote,
  };
}
