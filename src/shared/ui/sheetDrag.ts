import { ref, type Ref } from "vue";

/** The fraction of its height by which a sheet must be dragged to close. */
const MIN_FRACTION = 0.3;

/** Lets the user drag a bottom sheet down. When the finger is lifted, the sheet closes or springs back. */
export function useSheetDrag(sheet: Ref<HTMLElement | null>, close: () => void) {
  const offset = ref(0);
  const isHeld = ref(false);
  let startY: number | undefined;

  function start({ touches }: TouchEvent): void {
    offset.value = 0;
    const isScrolled = !!sheet.value?.scrollTop;
    startY = touches.length === 1 && !isScrolled ? touches[0].clientY : undefined;
  }
  function move({ touches }: TouchEvent): void {
    if (startY === undefined) return;
    isHeld.value = true;
    offset.value = Math.max(0, touches[0].clientY - startY);
  }
  /** The closing animation starts from the dragged position. */
  function end(): void {
    isHeld.value = false;
    if (offset.value > MIN_FRACTION * (sheet.value?.offsetHeight ?? Infinity)) close();
    else offset.value = 0;
  }
  return { offset, isHeld, start, move, end };
}
