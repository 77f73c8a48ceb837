/** The current day, for texts like "Today" that change at midnight. */
import { createSharedComposable, useTimeoutFn } from "@vueuse/core";
import { computed, shallowRef } from "vue";
import { formatTime } from "../text/format";

const MINUTE_MS = 60_000;

/** A key that changes with the day and the time zone. */
export const useToday = createSharedComposable(() => {
  const now = shallowRef(new Date());
  // at the start of each minute: a later update would put messages from right after midnight under a second "Today"
  const { start } = useTimeoutFn(
    () => {
      now.value = new Date();
      start();
    },
    () => MINUTE_MS - (Date.now() % MINUTE_MS),
  );
  return computed(() => `${now.value.toDateString()} ${now.value.getTimezoneOffset()}`);
});

/** Formats hours and minutes. Texts that use it are rendered again when the time zone changes. */
export function useTimeFormat() {
  const today = useToday();
  return (date: Date | number) => {
    void today.value; // makes the caller reactive to the time zone
    return formatTime(date);
  };
}
