/**
 * A roving tabindex: Tab reaches a long list once, and the arrow keys move between its rows. Rows are list items with a tabindex of
 * -1. They handle clicks themselves, since a phone's screen reader would otherwise click the list. Bind the result to the scroller.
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
    const index = rows().indexOf(event.target as HTMLElement);
    if (index < 0) return;
    if (event.key === "ArrowDown") rows()[index + 1]?.focus();
    else if (event.key === "ArrowUp") rows()[index - 1]?.focus();
    else if (event.key === "Enter" || event.key === " ") choose(event);
    else return;
    event.preventDefault();
  }

  return computed(() => ({
    tabindex: hasFocus.value ? -1 : 0, // Shift+Tab from a row leaves the list
    onFocus: ({ target }: FocusEvent) => target === scroller.value && enter(),
    onFocusin: () => void (hasFocus.value = true),
    onFocusout: () => void (hasFocus.value = false),
    onKeydown,
  }));
}
