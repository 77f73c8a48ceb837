import { useDebounceFn, useEventListener } from "@vueuse/core";
import { onBeforeUnmount, ref, shallowRef, watch } from "vue";
import { currentDrafts } from "#entities/chat/drafts/index";

const SAVE_DELAY_MS = 500;
/**
 * A text that is typed without a pause is saved this often. More often, two tabs with the same room would overwrite each
 * other.
 */
const MAX_SAVE_DELAY_MS = 5000;

/** Saves the composer's text as a draft of the room and account, both of which may change while the composer is shown. */
export function useDraft(currentRoomId: () => string) {
  const text = ref("");
  const owner = shallowRef({ drafts: currentDrafts(), roomId: currentRoomId() });
  const storedDraft = () => owner.value.drafts?.get(owner.value.roomId) ?? "";
  let isDraft = true;
  const saveLater = useDebounceFn(save, SAVE_DELAY_MS, { maxWait: MAX_SAVE_DELAY_MS });

  function save(): void {
    saveLater.cancel();
    if (isDraft) owner.value.drafts?.set(owner.value.roomId, text.value);
  }

  /** Saves at once what is waiting for the delay. */
  function saveNow(): void {
    if (saveLater.isPending.value) save();
  }

  function showDraft(): void {
    isDraft = true;
    text.value = storedDraft();
    saveLater.cancel();
  }

  watch(text, () => void saveLater(), { flush: "sync" });
  showDraft();
  // another tab has changed the draft: this one shows it, else it would overwrite it with the old text
  watch(storedDraft, (_, before) => {
    if (isDraft && text.value === before) showDraft();
  });
  useEventListener("pagehide", saveNow);
  onBeforeUnmount(saveNow);

  return {
    text,
    owner,
    saveNow,
    showDraft,
    /** Shows a text that is not saved as a draft, until `showDraft`. */
    showWithoutSaving(content: string): void {
      saveNow();
      isDraft = false;
      text.value = content;
    },
    changeRoom(): void {
      saveNow();
      owner.value = { drafts: currentDrafts(), roomId: currentRoomId() };
      showDraft();
    },
    /** Puts a text before the saved draft, without showing it. */
    prepend(content: string): void {
      owner.value.drafts?.prepend(owner.value.roomId, content);
    },
    /** Deletes the draft. Returns a function that restores it if sending fails, before what the user has typed since. */
    clearForSending(content: string): () => void {
      const origin = owner.value;
      if (isDraft) origin.drafts?.set(origin.roomId, "");
      return () => {
        saveNow();
        origin.drafts?.prepend(origin.roomId, content);
        if (isDraft && origin === owner.value) showDraft();
      };
    },
  };
}
