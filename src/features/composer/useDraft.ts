import { useDebounceFn, useEventListener } from "@vueuse/core";
import { onBeforeUnmount, ref, shallowRef, watch } from "vue";
import { currentDrafts } from "#entities/chat/drafts/index";

const PAUSE_MS = 500;
/** Without a pause a long text would be lost with the page. More often, two tabs in use at once would mix up what is typed. */
const MAX_MS = 5000;

/** The text of the composer, kept as the draft of its room and account: both may change while it is shown. */
export function useDraft(currentRoomId: () => string) {
  const text = ref("");
  const place = shallowRef({ drafts: currentDrafts(), roomId: currentRoomId() });
  const stored = () => place.value.drafts?.get(place.value.roomId) ?? "";
  let isDraft = true;
  const saving = useDebounceFn(save, PAUSE_MS, { maxWait: MAX_MS });

  function save(): void {
    saving.cancel();
    if (isDraft) place.value.drafts?.set(place.value.roomId, text.value);
  }

  /** Saves what was typed last, if anything was. */
  const saveNow = () => void (saving.isPending.value && save());

  function showDraft(): void {
    isDraft = true;
    text.value = stored();
    saving.cancel();
  }

  watch(text, () => void saving(), { flush: "sync" });
  showDraft();
  // typed or sent in another tab: else the one where the user goes on would replace what the other has
  watch(stored, (now, before) => isDraft && text.value === before && showDraft());
  useEventListener("pagehide", saveNow);
  onBeforeUnmount(saveNow);

  return {
    text,
    place,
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
      place.value = { drafts: currentDrafts(), roomId: currentRoomId() };
      showDraft();
    },
    /** Puts a text before the draft, which may not be shown. */
    prepend(other: string): void {
      place.value.drafts?.prepend(place.value.roomId, other);
    },
    /** To be called when a text is sent. Gives what puts it back, before anything that was typed there since. */
    take(typed: string): () => void {
      const origin = place.value;
      if (isDraft) origin.drafts?.set(origin.roomId, "");
      return () => {
        saveNow();
        origin.drafts?.prepend(origin.roomId, typed);
        if (isDraft && origin === place.value) showDraft();
      };
    },
  };
}
