import { ref } from "vue";

const MIN_DRAG_PX = 10;
const TRIGGER_PX = 60;
const MAX_OFFSET_PX = 100;

/** Horizontal swipes on a row. Vertical movements scroll, which `touch-action: pan-y` leaves to the browser. */
export function useSwipe(isAllowed: (direction: number) => boolean, onSwipe: () => void) {
  /** Pixels to the right. */
  const offset = ref(0);
  let start: { x: number; y: number } | undefined;
  let hasVibrated = false;

  function down({ pointerType, isPrimary, clientX: x, clientY: y }: PointerEvent): void {
    start = pointerType === "touch" && isPrimary ? { x, y } : undefined;
    hasVibrated = false;
  }
  function move({ clientX, clientY }: PointerEvent): void {
    if (!start) return;
    const [x, y] = [clientX - start.x, clientY - start.y];
    if (!offset.value) {
      if (Math.max(Math.abs(x), Math.abs(y)) <= MIN_DRAG_PX) return;
      if (Math.abs(y) > Math.abs(x) || !isAllowed(Math.sign(x))) return cancel();
    }
    offset.value = Math.max(-MAX_OFFSET_PX, Math.min(x, MAX_OFFSET_PX));
    if (hasVibrated || Math.abs(offset.value) < TRIGGER_PX) return;
    hasVibrated = true;
    navigator.vibrate?.(10);
  }
  function up(): void {
    if (Math.abs(offset.value) >= TRIGGER_PX) onSwipe();
    cancel();
  }
  function cancel(): void {
    start = undefined;
    offset.value = 0;
  }
  return { offset, down, move, up, cancel };
}
