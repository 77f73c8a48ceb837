/** Screen queries that the layout follows. Call them while a component or a store is being set up. */
import { readonly, ref, type Ref } from "vue";
import { followEvent } from "./followEvent";

export function useMediaQuery(query: string): Readonly<Ref<boolean>> {
  const list = matchMedia(query);
  const matches = ref(list.matches);
  followEvent(list, "change", () => (matches.value = list.matches));
  return readonly(matches);
}
export const useIsMobile = () => useMediaQuery("(max-width: 767px)");
/** A field that takes the focus brings up a keyboard there, over half of the page. */
export const isTouchDevice = () => matchMedia("(pointer: coarse)").matches;
export const useIsLandscapePhone = () =>
  useMediaQuery("(max-height: 575px) and (orientation: landscape) and (pointer: coarse)");
