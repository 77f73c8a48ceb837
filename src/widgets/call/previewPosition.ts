/** The size and position of the preview of the user's camera, in px, clear of the header and the controls. */
interface Size {
  width: number;
  height: number;
}
export interface Point {
  x: number;
  y: number;
}
export interface Corner {
  right: boolean;
  bottom: boolean;
}

const HEADER = 64;

export function previewSize(ratio: number | undefined, isNarrow: boolean): Size {
  const base = isNarrow ? 120 : 160;
  const shape = Math.min(2.4, Math.max(0.4, ratio ?? 4 / 3));
  return shape >= 1
    ? { width: base, height: Math.round(base / shape) }
    : { width: Math.round(base * shape), height: base };
}

export function positionInCorner({ right, bottom }: Corner, picture: Size, area: Size, isNarrow: boolean): Point {
  const margin = isNarrow ? 12 : 16;
  const controls = isNarrow ? 80 : 96;
  return {
    x: right ? area.width - picture.width - margin : margin,
    y: bottom ? area.height - picture.height - controls - margin : HEADER + margin,
  };
}

export const nearestCorner = ({ x, y }: Point, picture: Size, area: Size): Corner => ({
  right: x + picture.width / 2 >= area.width / 2,
  bottom: y + picture.height / 2 >= area.height / 2,
});

export const keepInside = ({ x, y }: Point, picture: Size, area: Size): Point => ({
  x: Math.max(0, Math.min(x, area.width - picture.width)),
  y: Math.max(0, Math.min(y, area.height - picture.height)),
});
