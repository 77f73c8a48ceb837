/** Loads and sends the comments on a post. The user's new comments are shown before they are on the chain. */
import { useEventListener } from "@vueuse/core";
import { computed, onScopeDispose, ref, shallowReactive, shallowRef } from "vue";
import { drafts } from "#entities/chat/drafts/index";
import { legacyAppConfig } from "#entities/platform/index";
import {
  getCachedPost,
  loadPostComments,
  onPostAction,
  pendingComments,
  submitComment,
  type PostComment,
} from "#entities/platform/posts/index";
import { refusalKey } from "#entities/platform/refusal";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";

/** Key under which a comment is stored as a draft until the action queue has it. */
const draftKeyOf = (txid: string) => `comment:${txid}`;
/**
 * Comments that are being added to the queue, by user and post. Shared, since the post may be closed and opened meanwhile.
 */
const submitted = shallowReactive(new Map<string, PostComment>());

onPostAction(({ kind, txid, status, code, message = "" }) => {
  if (kind !== "comment") return;
  const draft = drafts.get(draftKeyOf(txid));
  if (status === "sent" && draft === message) drafts.set(draftKeyOf(txid), "");
  if (status !== "rejected") return;
  if (!draft) drafts.set(draftKeyOf(txid), message);
  useToast().toast(translate(refusalKey(code) ?? "wallet.operationFailed"), "error", 5000);
});

export function usePostComments(txid: string) {
  /** The version that the user has seen. If the post has changed since, a comment on it is rejected. */
  let seenPost = getCachedPost(txid);
  const address = legacyAppConfig.user.address.value ?? "";
  const submissionKey = address + txid;
  const onChain = shallowRef<PostComment[]>([]);
  const queued = shallowRef<PostComment[]>([]);
  const loading = ref(false);
  const hasFailed = ref(false);
  const submitting = computed(() => submitted.has(submissionKey));
  const comments = computed(() => {
    const latest = submitted.get(submissionKey);
    // the draft is deleted once the queue has the comment, which is then in `queued`
    const isDraft = latest?.message === drafts.get(draftKeyOf(txid));
    return [...onChain.value, ...queued.value, ...(isDraft ? [latest] : [])];
  });
  const draft = computed({
    get: () => (submitting.value ? "" : drafts.get(draftKeyOf(txid))),
    set: (text) => drafts.set(draftKeyOf(txid), text),
  });

  /** The number of the latest request. Late responses to earlier ones are ignored. */
  let newestLoad = 0;
  async function load(): Promise<void> {
    const current = ++newestLoad;
    loading.value = true;
    try {
      const comments = await loadPostComments(txid, (found) => {
        if (current !== newestLoad) return;
        onChain.value = found;
        queued.value = pendingComments(txid);
      });
      if (current !== newestLoad) return;
      onChain.value = comments;
      hasFailed.value = false;
    } catch (error) {
      if (current !== newestLoad) return;
      console.warn("[usePostComments] load error:", error);
      hasFailed.value = true;
    }
    queued.value = pendingComments(txid);
    loading.value = false;
  }

  async function submit(text: string, parentId = ""): Promise<boolean> {
    const message = text.trim();
    if (!message || submitting.value) return false;
    const time = Math.floor(Date.now() / 1000);
    const target = { postid: txid, parentid: parentId, answerid: "" };
    const comment = { id: `temp-${Date.now()}`, ...target, address, message, time, scoreUp: 0, scoreDown: 0 };
    draft.value = message;
    submitted.set(submissionKey, comment);
    const isQueued = await submitComment(txid, message, parentId, seenPost);
    submitted.delete(submissionKey);
    return isQueued;
  }

  onScopeDispose(
    onPostAction((event) => {
      if (event.txid !== txid) return;
      if (event.status === "rejected") seenPost = getCachedPost(txid); // the next comment is about the current version
      if (event.kind !== "comment") return;
      if (event.status === "completed") void load();
      else queued.value = pendingComments(txid);
    }),
  );

  useEventListener(window, "online", () => hasFailed.value && load());

  return { comments, loading, hasFailed, submitting, draft, load, submit };
}
