import { useTimeoutFn } from "@vueuse/core";
import { ref } from "vue";

const HOLD_MS = 250;
const LOCK_PX = 80;
const CANCEL_PX = 130;

interface Gesture {
  /** Let go at once. */
  tap(): void;
  hold(): void;
  /** Slid up, or the system has taken the finger away: goes on without it. */
  lock(): void;
  release(): void;
  /** Let go after a slide to the left. */
  cancel(): void;
}

/** A button that works while it is held. The element needs `touch-action: none`, and has to stay while it is pressed. */
export function useHoldGesture({ tap, hold, lock, release, cancel }: Gesture) {
  const isCancelArmed = ref(false);
  let from: { x: number; y: number } | undefined;
  const holding = useTimeoutFn(hold, HOLD_MS, { immediate: false });

  function pointerdown({ isPrimary, button, clientX: x, clientY: y, currentTarget, pointerId }: PointerEvent): void {
    if (!isPrimary || button) return;
    (currentTarget as HTMLElement).setPointerCapture(pointerId);
    from = { x, y };
    isCancelArmed.value = false;
    holding.start();
  }

  function pointermove({ clientX, clientY, buttons }: PointerEvent): void {
    if (!from || !buttons || holding.isPending.value) return;
    if (from.y - clientY > LOCK_PX) goOn();
    else if (from.x - clientX > CANCEL_PX) isCancelArmed.value = true;
  }

  function goOn(): void {
    from = undefined;
    isCancelArmed.value = false;
    lock();
  }

  function pointerup(): void {
    if (!from) return;
    from = undefined;
    if (holding.isPending.value) {
      holding.stop();
      tap();
    } else if (isCancelArmed.value) cancel();
    else release();
  }

  function pointercancel(): void {
    if (!from) return;
    if (!holding.isPending.value) return goOn();
    holding.stop();
    from = undefined;
  }

  return { isCancelArmed, on: { pointerdown, pointermove, pointerup, pointercancel } };
}
