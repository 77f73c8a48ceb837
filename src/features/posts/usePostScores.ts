/** How posts are rated. Everything that shows the same post shares one state, until the account changes. */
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
  /** As the chain has them. */
  sum: number;
  count: number;
  mine: number | null;
  /** The reader's rating on its way there. */
  pending: number | null;
  /** Numbers have come; an older copy of the post can't replace them. */
  isSeeded: boolean;
}

const known = reactive(new Map<string, Scores>());
onAccountChange(() => known.clear());

function scoresOf(txid: string): Scores {
  if (!known.has(txid)) known.set(txid, { sum: 0, count: 0, mine: null, pending: null, isSeeded: false });
  return known.get(txid)!;
}

function seed(scores: Scores, post: Post | null): void {
  if (!post || scores.isSeeded) return;
  const { scoreSum: sum, scoreCnt: count } = post;
  Object.assign(scores, { sum, count, isSeeded: true });
}

/** The chain has counted the rating that was on its way. */
function settle(scores: Scores): void {
  if (!scores.pending) return;
  scores.sum += scores.pending;
  scores.count += 1;
  scores.mine = scores.pending;
  scores.pending = null;
}

async function loadMine(txid: string, update = false): Promise<void> {
  const scores = scoresOf(txid);
  const mine = await loadMyPostScore(txid, update);
  if (mine?.value === scores.pending) settle(scores); // another one comes from another device
  if (mine) scores.mine = mine.value;
  else scores.pending ??= pendingRating(txid);
}

/** The chain has a rating that may come from before the page was loaded, for a post that isn't on the screen yet. */
async function complete(txid: string, value = 0): Promise<void> {
  const scores = scoresOf(txid);
  if (!scores.pending) {
    await loadMine(txid); // as old as the post's numbers: it tells whether they hold the rating
    seed(scores, getCachedPost(txid));
    if (!scores.mine) scores.pending = value;
  }
  settle(scores);
}

onPostAction(({ kind, txid, status, code, value }) => {
  if (kind !== "upvoteShare") return;
  const scores = scoresOf(txid);
  if (status === "completed") void complete(txid, value);
  else if (status === "sent" && !scores.mine) scores.pending ??= pendingRating(txid);
  if (status !== "rejected") return;
  scores.pending = null;
  const why = refusalKey(code) ?? (code ? "postPlayer.ratingRestricted" : "wallet.operationFailed");
  useToast().toast(translate(why), "error");
  void loadMine(txid, true); // it may have been rated on another device
});

export function usePostScores(txid: string) {
  const scores = scoresOf(txid);
  seed(scores, getCachedPost(txid));
  const myScore = computed(() => scores.pending ?? scores.mine);
  const totalVotes = computed(() => scores.count + (scores.pending ? 1 : 0));
  const averageScore = computed(() => (scores.sum + (scores.pending ?? 0)) / (totalVotes.value || 1));
  const hasVoted = computed(() => !!scores.pending || !!scores.mine);

  /** False when the post is rated already: a rating is final. */
  function submitVote(value: number): boolean {
    if (hasVoted.value) return false;
    scores.pending = value;
    const letGo = warnBeforeUnload(() => true); // until the queue has it
    void submitUpvote(txid, value).then(letGo);
    return true;
  }

  /** `isOpened`: it may have been rated on another device since it was first shown. */
  async function load(isOpened = false): Promise<void> {
    seed(scores, getCachedPost(txid));
    await loadMine(txid, isOpened && !scores.mine);
  }

  return {
    myScore,
    averageScore,
    totalVotes,
    hasVoted,
    /** The rating is on its way to the chain. */
    isSubmitting: computed(() => !!scores.pending),
    load,
    /** The post has got other numbers, since a proxy had made some up. */
    correct(post: Post): void {
      scores.isSeeded = false;
      seed(scores, post);
    },
    submitVote,
  };
}
