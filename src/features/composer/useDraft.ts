import { useEventListener, useTimeoutFn } from "@vueuse/core";
import { onBeforeUnmount, ref, watch } from "vue";
import { currentDrafts } from "#entities/chat/drafts/index";

const SAVE_AFTER_MS = 500;

/** The text of the composer, kept as the draft of its room and account: both may change while it is shown. */
export function useDraft(currentRoomId: () => string) {
  const text = ref("");
  let place = { drafts: currentDrafts(), roomId: currentRoomId() };
  let isDraft = true;
  const saving = useTimeoutFn(save, SAVE_AFTER_MS, { immediate: false });

  function save(): void {
    saving.stop();
    if (isDraft) place.drafts?.set(place.roomId, text.value);
  }

  /** Saves what was typed last, if anything was. */
  const saveNow = () => void (saving.isPending.value && save());

  function showDraft(): void {
    isDraft = true;
    text.value = place.drafts?.get(place.roomId) ?? "";
    saving.stop();
  }

  watch(text, () => saving.start(), { flush: "sync" });
  showDraft();
  useEventListener("pagehide", saveNow);
  onBeforeUnmount(saveNow);

  return {
    text,
    saveNow,
    showDraft,
    /** Shows a text that is none of the room's drafts, until `showDraft`. */
    showOther(other: string): void {
      saveNow();
      isDraft = false;
      text.value = other;
    },
    changeRoom(): void {
      saveNow();
      place = { drafts: currentDrafts(), roomId: currentRoomId() };
      showDraft();
    },
    /**
     * To be called before a text is sent, and what it gives once that is stored or has failed: then it puts the text back,
     * before anything that was typed there since.
     */
    remember(sent: string): (isStored: boolean) => void {
      const origin = place;
      const release = origin.drafts?.keepUntilStored(origin.roomId, sent);
      if (isDraft) origin.drafts?.set(origin.roomId, "");
      return (isStored) => {
        const isShown = origin === place && isDraft;
        const since = isShown ? text.value : (origin.drafts?.get(origin.roomId) ?? "");
        const all = [isStored ? "" : sent, since].filter((part) => part.trim()).join("\n");
        if (isShown && !isStored) text.value = all;
        origin.drafts?.set(origin.roomId, all);
        release?.();
      };
    },
  };
}
