/**
 * Blocks accidental clicks: the second half of a double click, and a tap on something that has only just opened under
 * the finger. Such a click counts only if what the first one hit is still there.
 */

const DOUBLE_TAP_MS = 400;
/** A finger doesn't come down at the same place twice. */
const REACH_PX = 40;
/** Whoever presses twice here means the next one of them, too: out of a chat as out of its details, one text after another. */
const AGAIN = "[data-again]";

let isMouse = false;
let last: { at: number; x: number; y: number; on?: Element } = { at: -Infinity, x: 0, y: 0 };

/** For what opens by itself: a tap anywhere was meant for what it covers. Whoever has opened it may go on at once. */
export function ignoreTapsBriefly(isUnasked = performance.now() - last.at > DOUBLE_TAP_MS): void {
  if (isUnasked) last = { at: performance.now(), x: NaN, y: NaN };
}

/** Browsers count the clicks of a mouse, but not always those of a finger. */
function isSecond({ detail, timeStamp, clientX, clientY }: MouseEvent): boolean {
  const isElsewhere = Math.hypot(clientX - last.x, clientY - last.y) > REACH_PX;
  return isMouse ? detail > 1 : timeStamp - last.at < DOUBLE_TAP_MS && !isElsewhere;
}

function isMeant(): boolean {
  if (!last.on) return false;
  const now = document.elementFromPoint(last.x, last.y);
  return last.on.contains(now) || !!(last.on.matches(AGAIN) && now?.closest(AGAIN));
}

function take(event: MouseEvent): void {
  const { type, detail, timeStamp: at, clientX: x, clientY: y } = event;
  if (!detail) return; // keys, scripts and screen readers
  if (isSecond(event) && !isMeant()) {
    event.preventDefault();
    event.stopPropagation();
  } else if (type === "click") {
    const pressed = event.target as Element;
    last = { at, x, y, on: pressed.closest("button, a, label, [tabindex]") ?? pressed };
  }
}

let keyDownOn: EventTarget | null = null;

/** A key that is held goes on for what it was pressed on. What has the focus since then may be a question, or a draft. */
function takeKey(event: KeyboardEvent): void {
  if (!event.repeat) keyDownOn = event.target;
  else if ((event.key === "Enter" || event.key === " ") && event.target !== keyDownOn) {
    event.preventDefault();
    event.stopPropagation();
  }
}

/** For the whole page, before anything in it hears of the clicks. */
export function blockAccidentalClicks(): void {
  addEventListener("keydown", takeKey, true);
  addEventListener("pointerdown", ({ pointerType }) => (isMouse = pointerType === "mouse"), true);
  for (const type of ["mousedown", "click"] as const) addEventListener(type, take, true);
}
