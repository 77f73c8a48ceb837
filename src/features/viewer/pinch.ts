/** Zooming with two fingers. */
export interface Point {
  x: number;
  y: number;
}

const MAX_SCALE = 4;

export const pinchDistance = (a: Point, b: Point): number => Math.hypot(a.x - b.x, a.y - b.y);

/** Returns the new scale when the distance between the fingers has changed. */
export function pinchZoom(scale: number, oldDistance: number, newDistance: number): number {
  if (oldDistance <= 0 || newDistance <= 0) return scale;
  return Math.min(Math.max((scale * newDistance) / oldDistance, 1), MAX_SCALE);
}
