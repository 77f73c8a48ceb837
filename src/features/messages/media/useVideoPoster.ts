import { onScopeDispose, shallowRef, watch } from "vue";
import { generateVideoPoster } from "#shared/lib/media/videoPoster";

/** URL of a still picture from the video. It is released when the video changes or the component is gone. */
export function useVideoPoster(getUrl: () => string | undefined) {
  const poster = shallowRef<string>();
  const release = () => {
    if (poster.value) URL.revokeObjectURL(poster.value);
    poster.value = undefined;
  };
  watch(
    getUrl,
    async (url, _, onCleanup) => {
      let isCurrent = true;
      onCleanup(() => (isCurrent = false));
      release();
      const created = url && (await generateVideoPoster(url));
      if (!created) return;
      if (isCurrent) poster.value = created;
      else URL.revokeObjectURL(created);
    },
    { immediate: true },
  );
  onScopeDispose(release);
  return poster;
}
