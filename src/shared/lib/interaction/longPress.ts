import { onUnmounted, ref } from "vue";
import type { MenuAnchor } from "./menuAnchor";

const LONG_PRESS_MS = 500;
const MAX_MOVE_PX = 10;

/** A touch so soon after a scroll event stops the moving list. It doesn't start a long press. */
const SCROLL_STOP_MS = 100;
let scrolledAt = -SCROLL_STOP_MS;
globalThis.addEventListener?.("scroll", ({ timeStamp }) => (scrolledAt = timeStamp), { capture: true, passive: true });

/** The menu returns the focus to this element when it closes, so that a screen reader continues there. */
function focusPressed(pressed: HTMLElement | null): void {
  if (!pressed) return;
  pressed.style.outline = "none"; // a focus ring is for keyboards
  pressed.focus({ preventScroll: true });
}

/** A lifted pen clicks, also after a long press: on the row that it has just selected, or on the menu that has opened. */
function ignoreNextClick(): void {
  const ignore = (event: MouseEvent) => {
    if (!event.detail) return; // by keyboard or script: some browsers send no click for the pen
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener("click", ignore, { capture: true, once: true });
  const stop = () => removeEventListener("click", ignore, { capture: true });
  addEventListener("pointerdown", stop, { capture: true, once: true });
}

/** A long press with a finger or pen. A mouse has a second button instead, and a slow press with it selects text. */
export function useLongPress(onLongPress: (point: { x: number; y: number }) => void) {
  const isPressed = ref(false);
  let hasFired = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let from = { x: 0, y: 0 };

  function down({ pointerType, isPrimary, clientX: x, clientY: y, target, timeStamp }: PointerEvent): void {
    cancel();
    hasFired = false;
    if (pointerType === "mouse" || !isPrimary || timeStamp - scrolledAt < SCROLL_STOP_MS) return;
    from = { x, y };
    const pressed = (target as Element).closest<HTMLElement>("button, a, [tabindex]");
    isPressed.value = true;
    timer = setTimeout(() => {
      hasFired = true;
      isPressed.value = false;
      navigator.vibrate?.(10);
      if (pointerType === "pen") ignoreNextClick();
      if (!document.activeElement?.matches("input, textarea")) focusPressed(pressed);
      onLongPress(from);
    }, LONG_PRESS_MS);
  }
  function move({ clientX, clientY }: PointerEvent): void {
    if (isPressed.value && Math.hypot(clientX - from.x, clientY - from.y) > MAX_MOVE_PX) cancel();
  }
  function cancel(): void {
    clearTimeout(timer);
    isPressed.value = false;
  }
  /** Prevents the click that would follow: it would hit the menu that has opened under the finger. */
  function touchend(event: TouchEvent): void {
    if (hasFired && event.cancelable) event.preventDefault();
  }
  /** For a `contextmenu` event of the mouse or keyboard. Undefined for a finger, which opens the menu by its long press. */
  function menuAnchor(event: MouseEvent): MenuAnchor | undefined {
    if (isPressed.value || (event as PointerEvent).pointerType === "touch") return undefined;
    const isMouse = event.button === 2 || event.ctrlKey;
    return isMouse ? { x: event.clientX, y: event.clientY } : (event.target as HTMLElement);
  }
  onUnmounted(cancel);
  const listeners = { pointerdown: down, pointermove: move, pointerup: cancel, pointercancel: cancel, touchend };
  return { isPressed, down, move, cancel, touchend, listeners, menuAnchor };
}
