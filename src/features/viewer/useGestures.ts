/**
 * Gestures of the viewer: pinching or a double tap zooms, and dragging moves an enlarged picture. Otherwise a horizontal swipe
 * shows the next item, and a vertical one closes the viewer.
 */
import { computed, reactive } from "vue";
import { pinchDistance, pinchZoom, type Point } from "./pinch";

const TURN_PX = 60;
const CLOSE_PX = 80;
const TAP_PX = 10;
const DOUBLE_TAP_MS = 300;
const DOUBLE_TAP_SCALE = 2;
/** A smaller zoom is treated as accidental. */
const MIN_SCALE = 1.05;
/** Height of a video's controls, where dragging seeks. */
const CONTROLS_PX = 80;

interface Actions {
  canZoom(): boolean;
  turn(by: -1 | 1): void;
  close(): void;
}

const isOnControls = ({ target, clientY }: PointerEvent) =>
  target instanceof HTMLVideoElement && clientY > target.getBoundingClientRect().bottom - CONTROLS_PX;

export function useGestures({ canZoom, turn, close }: Actions) {
  /** `x` and `y` are in pixels of the picture before scaling. */
  const view = reactive({ scale: 1, x: 0, y: 0 });
  const fingers = new Map<number, Point>();
  let start: Point = { x: 0, y: 0 };
  let viewAtStart: Point = { x: 0, y: 0 };
  let swiped = 0;
  let distance = 0;
  let hasMoved = false;
  let lastTap = -Infinity;

  const reset = () => void Object.assign(view, { scale: 1, x: 0, y: 0 });

  /** Called whenever the number of fingers changes. */
  function begin(): void {
    const [first, second] = fingers.values();
    swiped = 0;
    distance = second ? pinchDistance(first, second) : 0;
    if (first) start = first;
    viewAtStart = { x: view.x, y: view.y };
  }

  function down(event: PointerEvent): void {
    if (event.isPrimary) fingers.clear();
    if (event.button || isOnControls(event)) return;
    hasMoved = !event.isPrimary;
    fingers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    begin();
  }

  function move({ pointerId, pointerType, buttons, clientX: x, clientY: y }: PointerEvent): void {
    if (!fingers.has(pointerId)) return;
    if (!buttons) return void fingers.delete(pointerId); // released outside of the window
    fingers.set(pointerId, { x, y });
    const [first, second] = fingers.values();
    if (second) {
      const now = pinchDistance(first, second);
      if (canZoom()) view.scale = pinchZoom(view.scale, distance, now);
      distance = now;
      return;
    }
    const moved = { x: x - start.x, y: y - start.y };
    if (Math.hypot(moved.x, moved.y) > TAP_PX) hasMoved = true;
    if (view.scale > 1) {
      view.x = viewAtStart.x + moved.x / view.scale;
      view.y = viewAtStart.y + moved.y / view.scale;
    } else if (pointerType !== "mouse") {
      swiped = moved.x;
      if (Math.abs(moved.y) > CLOSE_PX && Math.abs(moved.y) > Math.abs(moved.x)) {
        fingers.clear();
        close();
      }
    }
  }

  function up({ pointerId, type }: PointerEvent): void {
    if (!fingers.delete(pointerId)) return;
    if (fingers.size) return begin();
    if (view.scale < MIN_SCALE) reset();
    if (view.scale === 1 && type === "pointerup" && Math.abs(swiped) > TURN_PX) turn(swiped > 0 ? -1 : 1);
  }

  function tap({ timeStamp }: MouseEvent): void {
    if (hasMoved || !canZoom()) return;
    const isSecond = timeStamp - lastTap < DOUBLE_TAP_MS;
    lastTap = timeStamp;
    if (!isSecond) return;
    if (view.scale > 1) reset();
    else view.scale = DOUBLE_TAP_SCALE;
  }

  return {
    isEnlarged: computed(() => view.scale > 1),
    transform: computed(() => `scale(${view.scale}) translate(${view.x}px, ${view.y}px)`),
    reset,
    /** Listeners for the element that receives the gestures. */
    listeners: { pointerdown: down, pointermove: move, pointerup: up, pointercancel: up },
    /** Listener for clicks on the picture. */
    tap,
  };
}
