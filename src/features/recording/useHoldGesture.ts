import { useTimeoutFn } from "@vueuse/core";
import { ref } from "vue";

const HOLD_MS = 250;
/** A click that comes sooner after a finger or a mouse is theirs. */
const CLICK_MS = 500;
const LOCK_PX = 80;
export const CANCEL_PX = 130;

interface Gesture {
  /** Let go at once. */
  tap(): void;
  hold(): void;
  /** By a key or a screen reader. */
  press(): void;
  /** Slid up, or the system has taken the finger away: goes on without it. */
  lock(): void;
  release(): void;
  /** Let go after a slide to the left. */
  cancel(): void;
}

/** The press of a screen reader has no force; Safari, where a mouse has none either, gives it no size. */
const isAssistive = ({ width, pressure, pointerType }: PointerEvent) =>
  navigator.vendor.startsWith("Apple") ? !width : !pressure && pointerType !== "touch";

/**
 * A button that works while it is held. The element needs `touch-action: none`, and has to stay while it is pressed. Who
 * can't hold it, by keyboard or with a screen reader, presses it: it goes on without the hand then.
 */
export function useHoldGesture({ tap, hold, press, lock, release, cancel }: Gesture) {
  const isCancelArmed = ref(false);
  /** How far the finger has come towards the place where it discards, in pixels. */
  const slid = ref(0);
  let from: { x: number; y: number } | undefined;
  let releasedAt = -CLICK_MS;
  const holding = useTimeoutFn(hold, HOLD_MS, { immediate: false });

  function pointerdown(event: PointerEvent): void {
    const { isPrimary, button, clientX: x, clientY: y, currentTarget, pointerId } = event;
    if (!isPrimary || button || isAssistive(event)) return;
    (currentTarget as HTMLElement).setPointerCapture(pointerId);
    from = { x, y };
    holding.start();
  }

  function click({ detail, timeStamp }: MouseEvent): void {
    const isByKey = !detail;
    if (isByKey || timeStamp - releasedAt > CLICK_MS) press();
  }

  function pointermove({ clientX, clientY, buttons }: PointerEvent): void {
    if (!from || !buttons || holding.isPending.value) return;
    if (from.y - clientY > LOCK_PX) goOn();
    else {
      isCancelArmed.value ||= from.x - clientX > CANCEL_PX;
      slid.value = isCancelArmed.value ? CANCEL_PX : Math.max(0, from.x - clientX);
    }
  }

  function end(): void {
    from = undefined;
    isCancelArmed.value = false;
    slid.value = 0;
  }

  function goOn(): void {
    end();
    lock();
  }

  function pointerup({ timeStamp }: PointerEvent): void {
    if (!from) return;
    releasedAt = timeStamp;
    const isCancelled = isCancelArmed.value;
    end();
    if (holding.isPending.value) {
      holding.stop();
      tap();
    } else if (isCancelled) cancel();
    else release();
  }

  function pointercancel(): void {
    if (!from) return;
    if (!holding.isPending.value) return goOn();
    holding.stop();
    end();
  }

  return { isCancelArmed, slid, on: { pointerdown, pointermove, pointerup, pointercancel, click } };
}
