import { onUnmounted, ref } from "vue";
import type { MenuAnchor } from "./menuAnchor";

const DELAY = 500;
const TOLERANCE = 10;

/** A finger that comes sooner has stopped what moved, and chosen nothing in it. */
const STOPPING_MS = 100;
let scrolledAt = -STOPPING_MS;
globalThis.addEventListener?.("scroll", ({ timeStamp }) => (scrolledAt = timeStamp), { capture: true, passive: true });

/** A menu that closes gives the focus back: so a screen reader goes on where the finger was. */
function leaveFocus(pressed: HTMLElement | null): void {
  if (!pressed) return;
  pressed.style.outline = "none"; // no ring for fingers
  pressed.focus({ preventScroll: true });
}

/** A lifted pen clicks, also after a long press: on the row that it has just selected, or on the menu that has opened. */
function ignoreNextClick(): void {
  const ignore = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener("click", ignore, { capture: true, once: true });
  const stop = () => removeEventListener("click", ignore, { capture: true });
  addEventListener("pointerdown", stop, { capture: true, once: true });
}

/** A finger or pen held still. Mice have a second button instead, and a slow one shall select text. */
export function useLongPress(onLongPress: (point: { x: number; y: number }) => void) {
  const isPressed = ref(false);
  let hasFired = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let from = { x: 0, y: 0 };

  function down({ pointerType, isPrimary, clientX: x, clientY: y, target, timeStamp }: PointerEvent): void {
    cancel();
    hasFired = false;
    if (pointerType === "mouse" || !isPrimary || timeStamp - scrolledAt < STOPPING_MS) return;
    from = { x, y };
    const pressed = (target as Element).closest<HTMLElement>("button, a, [tabindex]");
    isPressed.value = true;
    timer = setTimeout(() => {
      hasFired = true;
      isPressed.value = false;
      navigator.vibrate?.(10);
      if (pointerType === "pen") ignoreNextClick();
      if (!document.activeElement?.matches("input, textarea")) leaveFocus(pressed);
      onLongPress(from);
    }, DELAY);
  }
  function move({ clientX, clientY }: PointerEvent): void {
    if (isPressed.value && Math.hypot(clientX - from.x, clientY - from.y) > TOLERANCE) cancel();
  }
  function cancel(): void {
    clearTimeout(timer);
    isPressed.value = false;
  }
  /** Else the browser takes the lifted finger for a click on what has opened below it. */
  function touchend(event: TouchEvent): void {
    if (hasFired && event.cancelable) event.preventDefault();
  }
  /** Where the mouse or the keyboard asks for a menu. A finger doesn't: its long press is there for that. */
  function menuAnchor(event: MouseEvent): MenuAnchor | undefined {
    if (isPressed.value || (event as PointerEvent).pointerType === "touch") return undefined;
    const isMouse = event.button === 2 || event.ctrlKey;
    return isMouse ? { x: event.clientX, y: event.clientY } : (event.target as HTMLElement);
  }
  onUnmounted(cancel);
  const listeners = { pointerdown: down, pointermove: move, pointerup: cancel, pointercancel: cancel, touchend };
  return { isPressed, down, move, cancel, touchend, listeners, menuAnchor };
}
