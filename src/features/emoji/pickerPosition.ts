const EDGE = 8;
const GAP = 12;

export interface PickerAnchor {
  isMobile: boolean;
  mode: "reaction" | "input";
  /** Position of the button or point that opened the picker, in the viewport. */
  x: number;
  y: number;
}

const clamp = (value: number, max: number) => Math.max(EDGE, Math.min(value, max));

/**
 * Returns styles for the position and size of the panel. The height of the sheet on phones is set in CSS. The panel's parent
 * ends above a phone's keyboard.
 */
export function computePickerPosition({ isMobile, mode, x, y }: PickerAnchor): Record<string, string> {
  if (isMobile && mode === "input") return { left: "0", bottom: "var(--message-input-height, 0px)", width: "100%" };
  const width = Math.min(370, innerWidth - 2 * EDGE);
  const height = isMobile ? Math.min(360, innerHeight / 2) : Math.min(420, innerHeight - 2 * EDGE);
  const [above, below] = [y - EDGE, innerHeight - y - EDGE];
  const lowest = innerHeight - height - EDGE;
  let top = above >= below ? EDGE : lowest;
  if (above >= height + GAP) top = y - GAP - height;
  else if (below >= height + GAP) top = y + GAP;
  return {
    left: isMobile ? "0" : `${clamp(x, innerWidth - width - EDGE)}px`,
    top: `max(0px, min(${clamp(top, lowest)}px, 100% - ${height + EDGE}px))`,
    width: isMobile ? "100%" : `${width}px`,
    height: `${height}px`,
  };
}
