/** The day that it is, for texts like "Today" that change at midnight. */
import { createSharedComposable, useTimeoutFn } from "@vueuse/core";
import { computed, shallowRef } from "vue";
import { formatTime } from "../text/format";

const MINUTE_MS = 60_000;

/** As a text that is another one on another day, or in another time zone. */
export const useToday = createSharedComposable(() => {
  const now = shallowRef(new Date());
  // as the clock's minutes begin: else what is written right after midnight stands under a second "Today"
  const { start } = useTimeoutFn(
    () => {
      now.value = new Date();
      start();
    },
    () => MINUTE_MS - (Date.now() % MINUTE_MS),
  );
  return computed(() => `${now.value.toDateString()} ${now.value.getTimezoneOffset()}`);
});

/** Hours and minutes where the device is now: whatever shows them is drawn again after a flight. */
export function useTimeFormat() {
  const today = useToday();
  return (date: Date | number) => (today.value ? formatTime(date) : "");
}
