/** The second click of a double click belongs to what was there when the first came, not to what has opened since. */

/** Systems allow this long between the two. */
const DOUBLE_CLICK_MS = 500;

export function useOwnClicks() {
  let openedAt = 0;
  let hasFirst = false;

  function opened(): void {
    openedAt = performance.now();
    hasFirst = false;
  }
  const isEarly = (event: Event) => event.timeStamp - openedAt < DOUBLE_CLICK_MS;

  /** Phones don't count taps, and Safari doesn't tell them from clicks. Keys and scripts click with neither count nor pointer. */
  function isForeign(event: MouseEvent): boolean {
    if (event.detail > 1) return !hasFirst;
    const { pointerType } = event as Partial<PointerEvent>;
    return event.detail === 1 && pointerType !== "mouse" && pointerType !== "" && isEarly(event);
  }

  /** For the whole of what opens, before anything in it hears of them. */
  const listeners = {
    mousedownCapture: (event: MouseEvent) => void (hasFirst ||= event.detail === 1),
    clickCapture(event: MouseEvent) {
      if (!isForeign(event)) return;
      event.preventDefault();
      event.stopPropagation();
    },
  };
  return { opened, isEarly, listeners };
}
