import { refDebounced } from "@vueuse/core";
import { computed, reactive, ref, shallowRef, watch, type Ref } from "vue";
import type { PreviewChoice } from "#entities/chat/actions/index";
import { fetchPreview } from "#entities/chat/media/index";
import { firstLink } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { LinkPreview } from "#entities/chat/types";

const TYPING_PAUSE_MS = 500;

/** Preview of the first link in the text that the user is writing. The user can dismiss it. */
export function useLinkPreview(text: Ref<string>, isComposing: Ref<boolean>) {
  const { service } = useChatStore();
  const typedUrl = computed(() => firstLink(text.value));
  /**
   * While an input method composes a word right behind a link, `url` doesn't change: the letters of the word must not be taken
   * for a part of the link.
   */
  const completeUrl = computed((before?: string): string =>
    isComposing.value && typedUrl.value && typedUrl.value !== before ? url.value : typedUrl.value,
  );
  const url: Readonly<Ref<string>> = refDebounced(completeUrl, TYPING_PAUSE_MS);
  const preview = shallowRef<LinkPreview | null>(null);
  const isLoading = ref(false);
  const unwantedUrl = ref<string>();

  watch(url, async (current) => {
    preview.value = null;
    unwantedUrl.value = undefined;
    isLoading.value = !!current;
    const found = current ? await fetchPreview(service, current).catch(() => null) : null;
    if (url.value !== current) return;
    preview.value = found;
    isLoading.value = false;
  });

  return reactive({
    url,
    // both disappear at once when the link is deleted
    loading: computed(() => !!typedUrl.value && isLoading.value),
    activePreview: computed(() => (typedUrl.value && !unwantedUrl.value ? preview.value : null)),
    /** What to send with the current text. */
    choice: computed<PreviewChoice>(() => {
      const noPreview = !!typedUrl.value && typedUrl.value === unwantedUrl.value;
      const isKnown = !noPreview && preview.value?.url === typedUrl.value;
      return { noPreview, linkPreview: isKnown ? preview.value! : undefined };
    }),
    dismiss: () => void (unwantedUrl.value = url.value),
  });
}

export type TypedLink = ReturnType<typeof useLinkPreview>;
