/**
 * Keeps the page above an on-screen keyboard that covers it. Browsers that shrink the page instead report no difference,
 * and neither do those without such a keyboard.
 */
import { onMounted, onUnmounted } from "vue";
import { isTouchDevice } from "#shared/lib/page/screen";
import { isIOS } from "#shared/native/platform";

/** In pixels. The browser's own bars come and go, too, and are lower. */
const MIN_KEYBOARD = 150;

function setInset(height: number): void {
  // the empty text gives way to the style sheet: without a keyboard, the safe area of the device
  const value = height > 0 ? `${height}px` : "";
  for (const name of ["--keyboardheight", "--app-bottom-inset"])
    document.documentElement.style.setProperty(name, value);
  if (!value) return;
  // What one types in stays in sight above the keyboard, so the page need not stay moved up as iOS does it for that.
  document.activeElement?.scrollIntoView({ block: "nearest" });
  scrollTo(0, 0);
}

function followViewport(): () => void {
  const viewport = window.visualViewport;
  if (!viewport) return () => {};
  let { width, height } = viewport;
  const look = () => {
    if (viewport.scale !== 1) return; // the user has zoomed in
    setInset(Math.round(innerHeight - viewport.height));
    if (viewport.width === width && viewport.height - height > MIN_KEYBOARD) leaveField();
    ({ width, height } = viewport);
  };
  viewport.addEventListener("resize", look);
  return () => viewport.removeEventListener("resize", look);
}

/**
 * Who puts Android's keyboard away leaves the focus in the field. A menu that closes would give it back there, and the
 * keyboard would come up again.
 */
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
