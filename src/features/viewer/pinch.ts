export interface Point {
  x: number;
  y: number;
}

const MAX_SCALE = 4;

export const pinchDistance = (a: Point, b: Point): number => Math.hypot(a.x - b.x, a.y - b.y);

export function pinchZoom(scale: number, before: number, now: number): number {
  if (before <= 0 || now <= 0) return scale;
  return Math.min(Math.max((scale * now) / before, 1), MAX_SCALE);
}
