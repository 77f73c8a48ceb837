/** The day that it is, for texts like "Today" that change at midnight. */
import { createSharedComposable, useNow } from "@vueuse/core";
import { computed } from "vue";

const MINUTE_MS = 60_000;

/** As a text that is another one on another day. */
export const useToday = createSharedComposable(() => {
  const now = useNow({ interval: MINUTE_MS });
  return computed(() => now.value.toDateString());
});
