/** Keeps the page above an on-screen keyboard that covers it. Where the browser shrinks the page instead, the inset is 0. */
import { onMounted, onUnmounted } from "vue";
import { isTouchDevice } from "#shared/lib/page/screen";
import { isIOS } from "#shared/native/platform";

/** The browser's own bars also change the viewport, but are lower. */
const MIN_KEYBOARD_PX = 150;

function setInset(height: number): void {
  // without a keyboard, the value of the style sheet applies: the safe area of the device
  const value = height > 0 ? `${height}px` : "";
  for (const name of ["--keyboardheight", "--app-bottom-inset"])
    document.documentElement.style.setProperty(name, value);
  if (!value) return;
  // keeps the field visible above the keyboard; iOS has moved the whole page up for that, which is undone here
  document.activeElement?.scrollIntoView({ block: "nearest" });
  scrollTo(0, 0);
}

function followViewport(): () => void {
  const viewport = window.visualViewport;
  if (!viewport) return () => {};
  let { width, height } = viewport;
  const onResize = () => {
    if (viewport.scale !== 1) return; // the user has zoomed in
    setInset(Math.round(innerHeight - viewport.height));
    if (viewport.width === width && viewport.height - height > MIN_KEYBOARD_PX) leaveField();
    ({ width, height } = viewport);
  };
  viewport.addEventListener("resize", onResize);
  return () => viewport.removeEventListener("resize", onResize);
}

/** When the user hides Android's keyboard, the field keeps the focus. A menu that closes would return it there, and open the keyboard. */
function leaveField(): void {
  const { activeElement } = document;
  const isField = activeElement instanceof HTMLElement && activeElement.matches("input, textarea");
  if (isField && isTouchDevice()) activeElement.blur();
}

async function followIosKeyboard(): Promise<() => void> {
  try {
    const { Keyboard } = await import("@capacitor/keyboard");
    const shown = await Keyboard.addListener("keyboardWillShow", ({ keyboardHeight }) => setInset(keyboardHeight));
    const hidden = await Keyboard.addListener("keyboardWillHide", () => setInset(0));
    return () => void Promise.all([shown.remove(), hidden.remove()]);
  } catch (error) {
    console.warn("[Keyboard] The plugin is unavailable; the viewport serves instead:", error);
    return followViewport();
  }
}

export function useKeyboardInset(): void {
  let stop: Promise<() => void>;
  onMounted(() => (stop = isIOS ? followIosKeyboard() : Promise.resolve(followViewport())));
  onUnmounted(async () => (await stop)());
}
