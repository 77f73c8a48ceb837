/** Whether something covers the whole page, such as a call or a photo. What is behind it can't be read. */
import { computed, onScopeDispose, shallowReactive, watch } from "vue";

const covers = shallowReactive(new Set<symbol>());

export const isPageCovered = computed(() => covers.size > 0);

/** For components that cover the page while `isOpen` returns true. */
export function usePageCover(isOpen: () => boolean): void {
  const cover = Symbol("cover");
  watch(isOpen, (open) => (open ? covers.add(cover) : covers.delete(cover)), { immediate: true });
  onScopeDispose(() => covers.delete(cover));
}
