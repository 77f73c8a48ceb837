import { elementsOf, type Elements } from "./selection";

type Direction = "left" | "right" | "up" | "down" | "none";

const MIN_DISTANCE = 150;
const MAX_DEVIATION = 100;
const MAX_DURATION_MS = 300;

function directionOf(x: number, y: number, time: number): Direction {
  const isSwipe = (distance: number, deviation: number) =>
    Math.abs(distance) >= MIN_DISTANCE && Math.abs(deviation) <= MAX_DEVIATION;
  if (time > MAX_DURATION_MS) return "none";
  if (isSwipe(x, y)) return x < 0 ? "left" : "right";
  return isSwipe(y, x) ? (y < 0 ? "up" : "down") : "none";
}

/** Calls back after every touch. The direction is "none" if it was no swipe. */
export function swipedetect(
  selection: Elements,
  done?: (direction: Direction, x: number, y: number, time: number) => void,
): void {
  const [element] = elementsOf(selection);
  let start = { x: 0, y: 0, time: 0 };
  const now = ({ changedTouches: [{ pageX: x, pageY: y }] }: TouchEvent) => ({ x, y, time: Date.now() });
  element.addEventListener("touchstart", (event) => (start = now(event)), { passive: true });
  element.addEventListener("touchend", (event) => {
    const end = now(event);
    const [x, y, time] = [end.x - start.x, end.y - start.y, end.time - start.time];
    done?.(directionOf(x, y, time), x, y, time);
  });
}
