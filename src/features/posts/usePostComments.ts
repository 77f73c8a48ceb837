/** The comments on a post, with the reader's own that are still on their way to the chain. */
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

/** Until the queue has it, a comment is a draft, like the text of a message. */
const placeOf = (txid: string) => `comment:${txid}`;
/** Those that the queue is being given, by writer and post: it may be closed and opened meanwhile. */
const handedOver = shallowReactive(new Map<string, PostComment>());

onPostAction(({ kind, txid, status, code, message = "" }) => {
  if (kind !== "comment") return;
  const draft = drafts.get(placeOf(txid));
  if (status === "sent" && draft === message) drafts.set(placeOf(txid), "");
  if (status !== "rejected") return;
  if (!draft) drafts.set(placeOf(txid), message);
  useToast().toast(translate(refusalKey(code) ?? "wallet.operationFailed"), "error", 5000);
});

export function usePostComments(txid: string) {
  let seen = getCachedPost(txid);
  const address = legacyAppConfig.user.address.value ?? "";
  const writerAndPost = address + txid;
  const onChain = shallowRef<PostComment[]>([]);
  const queued = shallowRef<PostComment[]>([]);
  const loading = ref(false);
  const hasFailed = ref(false);
  const submitting = computed(() => handedOver.has(writerAndPost));
  const comments = computed(() => {
    const latest = handedOver.get(writerAndPost);
    const isDraft = latest?.message === drafts.get(placeOf(txid)); // else it is one of the queued by now
    return [...onChain.value, ...queued.value, ...(isDraft ? [latest] : [])];
  });
  const draft = computed({
    get: () => (submitting.value ? "" : drafts.get(placeOf(txid))),
    set: (text) => drafts.set(placeOf(txid), text),
  });

  /** An older answer that comes late would take away what has arrived since. */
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
    const place = { postid: txid, parentid: parentId, answerid: "" };
    const comment = { id: `temp-${Date.now()}`, ...place, address, message, time, scoreUp: 0, scoreDown: 0 };
    draft.value = message;
    handedOver.set(writerAndPost, comment);
    const isOnItsWay = await submitComment(txid, message, parentId, seen);
    handedOver.delete(writerAndPost);
    return isOnItsWay;
  }

  onScopeDispose(
    onPostAction((event) => {
      if (event.txid !== txid) return;
      if (event.status === "rejected") seen = getCachedPost(txid); // whoever tries again has been told of a change
      if (event.kind !== "comment") return;
      if (event.status === "completed") void load();
      else queued.value = pendingComments(txid);
    }),
  );

  useEventListener(window, "online", () => hasFailed.value && load());

  return { comments, loading, hasFailed, submitting, draft, load, submit };
}
