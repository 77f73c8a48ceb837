/** The current day, for texts like "Today" that change at midnight. */
import { createSharedComposable, useTimeoutFn } from "@vueuse/core";
import { computed, shallowRef } from "vue";
import { formatTime } from "../text/format";

const MINUTE_MS = 60_000;

/** A key that changes with the day and the time zone, which browsers don't report: both are checked once a minute. */
export const useToday = createSharedComposable(() => {
  const now = shallowRef(new Date());
  // at its start, since messages from right after midnight would otherwise appear under a second "Today"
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
