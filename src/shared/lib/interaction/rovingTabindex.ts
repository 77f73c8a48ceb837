/**
 * A long list is one stop for the Tab key, and arrows go from row to row. Rows are list items with a tabindex of -1, and
 * listen for clicks themselves: else a phone's screen reader presses the list. Bind what this returns to the scroller.
 */
import { computed, ref, type Ref } from "vue";

export function useRovingTabindex(scroller: Ref<HTMLElement | null>, choose: (event: KeyboardEvent) => void) {
  const hasFocus = ref(false);
  const rows = () => [...scroller.value!.querySelectorAll<HTMLElement>("[role=listitem]")];
  const topOf = (element: HTMLElement) => element.getBoundingClientRect().top;

  function enter(): void {
    const isInView = (row: HTMLElement) => topOf(row) >= topOf(scroller.value!);
    (rows().find((row) => row.ariaCurrent) ?? rows().find(isInView))?.focus();
  }

  function onKeydown(event: KeyboardEvent): void {
    const place = rows().indexOf(event.target as HTMLElement);
    if (place < 0) return;
    if (event.key === "ArrowDown") rows()[place + 1]?.focus();
    else if (event.key === "ArrowUp") rows()[place - 1]?.focus();
    else if (event.key === "Enter" || event.key === " ") choose(event);
    else return;
    event.preventDefault();
  }

  return computed(() => ({
    tabindex: hasFocus.value ? -1 : 0, // else going back from a row would end here
    onFocus: ({ target }: FocusEvent) => target === scroller.value && enter(),
    onFocusin: () => void (hasFocus.value = true),
    onFocusout: () => void (hasFocus.value = false),
    onKeydown,
  }));
}
