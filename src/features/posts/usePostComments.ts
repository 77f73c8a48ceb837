/** The comments on a post, with the reader's own that are still on their way to the chain. */
import { useEventListener } from "@vueuse/core";
import { computed, onScopeDispose, reactive, ref, shallowRef } from "vue";
import { onAccountChange } from "#entities/platform/accountChange";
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
import { holdPage } from "#shared/lib/heldPage";
import { useToast } from "#shared/lib/toast";

/** What was typed and not sent, by post. */
const drafts = reactive(new Map<string, string>());
onAccountChange(() => drafts.clear());
holdPage(() => [...drafts.values()].some((text) => text.trim()));

onPostAction(({ kind, txid, status, code, message }) => {
  if (kind !== "comment" || status !== "rejected") return;
  if (message && !drafts.get(txid)) drafts.set(txid, message);
  useToast().toast(translate(refusalKey(code) ?? "wallet.operationFailed"), "error", 5000);
});

export function usePostComments(txid: string) {
  let seen = getCachedPost(txid);
  const onChain = shallowRef<PostComment[]>([]);
  const queued = shallowRef<PostComment[]>([]);
  /** Handed over, and not in the queue yet. */
  const handedOver = shallowRef<PostComment[]>([]);
  const loading = ref(false);
  const hasFailed = ref(false);
  const submitting = computed(() => handedOver.value.length > 0);
  const comments = computed(() => [...onChain.value, ...queued.value, ...handedOver.value]);
  const draft = computed({
    get: () => drafts.get(txid) ?? "",
    set: (text) => drafts.set(txid, text),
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
    const address = legacyAppConfig.user.address.value ?? "";
    const place = { postid: txid, parentid: parentId, answerid: "" };
    handedOver.value = [{ id: `temp-${Date.now()}`, ...place, address, message, time, scoreUp: 0, scoreDown: 0 }];
    draft.value = "";
    const isOnItsWay = await submitComment(txid, message, parentId, seen);
    seen = getCachedPost(txid); // whoever tries again has been told of a change
    queued.value = pendingComments(txid);
    handedOver.value = [];
    return isOnItsWay;
  }

  onScopeDispose(
    onPostAction((event) => {
      if (event.kind !== "comment" || event.txid !== txid || submitting.value) return;
      if (event.status === "completed") void load();
      else queued.value = pendingComments(txid);
    }),
  );

  useEventListener(window, "online", () => hasFailed.value && load());

  return { comments, loading, hasFailed, submitting, draft, load, submit };
}
