/**
 * Blocks accidental clicks: the second click of a double click, and a tap on a panel that has just opened under the finger. The
 * second click counts only if the element that the first one hit is still there.
 */

const DOUBLE_TAP_MS = 400;
/** Two taps of a finger on the same spot differ by some pixels. */
const TAP_DISTANCE_PX = 40;
/** Buttons that may be clicked twice although the first click replaces them, such as "Back" in a chat and in its details. */
const REPEATABLE = "[data-repeatable]";

let isMouse = false;
/** The last click. Without an element, it stands for a dialog that has opened by itself. */
let last: { at: number; x: number; y: number; on?: Element } = { at: -Infinity, x: 0, y: 0 };

/** Called when a dialog opens. If the user has not opened it, a tap anywhere was meant for the page that it covers. */
export function ignoreTapsBriefly(isUnsolicited = performance.now() - last.at > DOUBLE_TAP_MS): void {
  if (isUnsolicited) last = { at: performance.now(), x: 0, y: 0 };
}

/** `detail` is the browser's count of clicks, which is not reliable for taps. */
function isSecond({ detail, timeStamp, clientX, clientY }: MouseEvent): boolean {
  if (isMouse) return detail > 1;
  const isNear = !last.on || Math.hypot(clientX - last.x, clientY - last.y) <= TAP_DISTANCE_PX;
  return isNear && timeStamp - last.at < DOUBLE_TAP_MS;
}

function isIntended(): boolean {
  if (!last.on) return false;
  const now = document.elementFromPoint(last.x, last.y);
  return last.on.contains(now) || !!(last.on.matches(REPEATABLE) && now?.closest(REPEATABLE));
}

function onClick(event: MouseEvent): void {
  const { type, detail, timeStamp: at, clientX: x, clientY: y } = event;
  if (!detail) return; // keys, scripts and screen readers
  if (isSecond(event) && !isIntended()) {
    event.preventDefault();
    event.stopPropagation();
  } else if (type === "click") {
    const clicked = event.target as Element;
    last = { at, x, y, on: clicked.closest("button, a, label, [tabindex]") ?? clicked };
  }
}

let keyDownOn: EventTarget | null = null;

/** A held key repeats. It must not press a button that got the focus meanwhile, as in a dialog that asks for confirmation. */
function onKeydown(event: KeyboardEvent): void {
  if (!event.repeat) keyDownOn = event.target;
  else if ((event.key === "Enter" || event.key === " ") && event.target !== keyDownOn) {
    event.preventDefault();
    event.stopPropagation();
  }
}

/** Listens in the capture phase, before any handler in the page. */
export function blockAccidentalClicks(): void {
  addEventListener("keydown", onKeydown, true);
  addEventListener("pointerdown", ({ pointerType }) => (isMouse = pointerType === "mouse"), true);
  for (const type of ["mousedown", "click"] as const) addEventListener(type, onClick, true);
}
