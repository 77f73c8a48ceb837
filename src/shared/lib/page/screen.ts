/** Media queries for the layout. Call them in the set-up of a component or store. */
import { readonly, ref, type Ref } from "vue";
import { useEventListener } from "./eventListener";

export function useMediaQuery(query: string): Readonly<Ref<boolean>> {
  const list = matchMedia(query);
  const matches = ref(list.matches);
  useEventListener(list, "change", () => (matches.value = list.matches));
  return readonly(matches);
}
export const useIsMobile = () => useMediaQuery("(max-width: 767px)");
/** On such devices, a field that gets the focus opens a keyboard over half of the page. */
export const isTouchDevice = () => matchMedia("(pointer: coarse)").matches;
export const useIsLandscapePhone = () =>
  useMediaQuery("(max-height: 575px) and (orientation: landscape) and (pointer: coarse)");
