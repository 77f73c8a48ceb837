/** Screen queries that the layout follows. Call them while a component is being set up. */
import { useMediaQuery } from "@vueuse/core";

export { useMediaQuery };
export const useIsMobile = () => useMediaQuery("(max-width: 767px)");
export const useIsDesktop = () => useMediaQuery("(min-width: 1024px)");
export const useIsLandscapePhone = () =>
  useMediaQuery("(max-height: 575px) and (orientation: landscape) and (pointer: coarse)");
