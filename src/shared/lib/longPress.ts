/**
 * Press and hold with a finger or pen, which stands for a mouse's right button. The click that the release may send is
 * swallowed, so that it doesn't undo what the press has done.
 */
import { onScopeDispose, type Ref } from "vue";
import { useEventListener } from "@vueuse/core";

const HOLD_MS = 500;
const MAX_DRIFT = 10;

/** For an element and all that is in it: `event.target` tells what was pressed. */
export function useLongPress(element: Ref<HTMLElement | null>, onHold: (event: PointerEvent) => void): void {
  let start: PointerEvent | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isClickExpected = false;

  const cancel = () => clearTimeout(timer);

  function hold(): void {
    isClickExpected = true;
    onHold(start!);
  }

  useEventListener(element, "pointerdown", (event) => {
    cancel();
    start = event;
    isClickExpected = false;
    if (event.pointerType !== "mouse" && event.isPrimary) timer = setTimeout(hold, HOLD_MS);
  });
  useEventListener(element, "pointermove", (event) => {
    if (start && Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY) > MAX_DRIFT) cancel();
  });
  useEventListener(element, ["pointerup", "pointercancel", "pointerleave"], cancel);

  function swallow(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
  }
  useEventListener(
    element,
    "click",
    (event) => {
      if (isClickExpected) swallow(event);
      isClickExpected = false;
    },
    { capture: true },
  );
  // phones send it for a press of their own length
  useEventListener(element, "contextmenu", (event) => start?.pointerType === "touch" && swallow(event), {
    capture: true,
  });
  onScopeDispose(cancel);
}
