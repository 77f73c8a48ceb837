import { ref } from "vue";

const SLACK = 10;
const COUNTS_FROM = 60;
const FARTHEST = 100;

/** A row that follows the finger to the side. A steep finger scrolls: `touch-action: pan-y` leaves it to the browser. */
export function useSwipe(allows: (direction: number) => boolean, onSwipe: () => void) {
  /** Pixels to the right. */
  const offset = ref(0);
  let from: { x: number; y: number } | undefined;
  let hasCounted = false;

  function down({ pointerType, isPrimary, clientX: x, clientY: y }: PointerEvent): void {
    from = pointerType === "touch" && isPrimary ? { x, y } : undefined;
    hasCounted = false;
  }
  function move({ clientX, clientY }: PointerEvent): void {
    if (!from) return;
    const [x, y] = [clientX - from.x, clientY - from.y];
    if (!offset.value) {
      if (Math.max(Math.abs(x), Math.abs(y)) <= SLACK) return;
      if (Math.abs(y) > Math.abs(x) || !allows(Math.sign(x))) return cancel();
    }
    offset.value = Math.max(-FARTHEST, Math.min(x, FARTHEST));
    if (hasCounted || Math.abs(offset.value) < COUNTS_FROM) return;
    hasCounted = true;
    navigator.vibrate?.(10);
  }
  function up(): void {
    if (Math.abs(offset.value) >= COUNTS_FROM) onSwipe();
    cancel();
  }
  function cancel(): void {
    from = undefined;
    offset.value = 0;
  }
  return { offset, down, move, up, cancel };
}
