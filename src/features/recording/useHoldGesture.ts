import { useTimeoutFn } from "@vueuse/core";
import { ref } from "vue";

const HOLD_MS = 250;
/** A click within this time after a release belongs to the same press. */
const CLICK_WINDOW_MS = 500;
const LOCK_PX = 80;
export const CANCEL_PX = 130;

interface Gesture {
  /** Released before the hold time. */
  tap(): void;
  hold(): void;
  /** Activated by keyboard or screen reader. */
  press(): void;
  /** Slid up, or the system cancelled the touch: continues without holding. */
  lock(): void;
  release(): void;
  /** Released after sliding left. */
  cancel(): void;
}

/** Screen readers fire presses without pressure. In Safari, where a mouse has none either, they have no width. */
const isAssistive = ({ width, pressure, pointerType }: PointerEvent) =>
  navigator.vendor.startsWith("Apple") ? !width : !pressure && pointerType !== "touch";

/**
 * Gestures of a button that is active while it is held. Its element needs `touch-action: none` and must not be replaced
 * meanwhile. Keyboards and screen readers, which can't hold it, use `press`.
 */
export function useHoldGesture({ tap, hold, press, lock, release, cancel }: Gesture) {
  const isCancelArmed = ref(false);
  /** Distance in pixels that the pointer has slid left, towards discarding. */
  const slidPx = ref(0);
  let start: { x: number; y: number } | undefined;
  let releasedAt = -CLICK_WINDOW_MS;
  const holdTimer = useTimeoutFn(hold, HOLD_MS, { immediate: false });

  function pointerdown(event: PointerEvent): void {
    const { isPrimary, button, clientX: x, clientY: y, currentTarget, pointerId } = event;
    if (!isPrimary || button || isAssistive(event)) return;
    (currentTarget as HTMLElement).setPointerCapture(pointerId);
    start = { x, y };
    holdTimer.start();
  }

  function click({ detail, timeStamp }: MouseEvent): void {
    const isByKey = !detail;
    if (isByKey || timeStamp - releasedAt > CLICK_WINDOW_MS) press();
  }

  function pointermove({ clientX, clientY, buttons }: PointerEvent): void {
    if (!start || !buttons || holdTimer.isPending.value) return;
    if (start.y - clientY > LOCK_PX) continueLocked();
    else {
      isCancelArmed.value ||= start.x - clientX > CANCEL_PX;
      slidPx.value = isCancelArmed.value ? CANCEL_PX : Math.max(0, start.x - clientX);
    }
  }

  function reset(): void {
    start = undefined;
    isCancelArmed.value = false;
    slidPx.value = 0;
  }

  function continueLocked(): void {
    reset();
    lock();
  }

  function pointerup({ timeStamp }: PointerEvent): void {
    if (!start) return;
    releasedAt = timeStamp;
    const isCancelled = isCancelArmed.value;
    reset();
    if (holdTimer.isPending.value) {
      holdTimer.stop();
      tap();
    } else if (isCancelled) cancel();
    else release();
  }

  function pointercancel(): void {
    if (!start) return;
    if (!holdTimer.isPending.value) return continueLocked();
    holdTimer.stop();
    reset();
  }

  return { isCancelArmed, slidPx, listeners: { pointerdown, pointermove, pointerup, pointercancel, click } };
}
