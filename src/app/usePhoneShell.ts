/** Handles the back button on Android, and hides the keyboard on iOS. */
import { onMounted, onUnmounted } from "vue";
import { handleBackButton } from "#shared/lib/interaction/backButton";
import { isAndroid, isIOS } from "#shared/native/platform";

const FIELDS = "input:not([type=hidden], [type=file]), textarea, select, [contenteditable=true]";

/** iOS keeps its keyboard open until the field loses the focus. So a touch outside removes the focus. */
function leaveField({ target }: PointerEvent): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement && field.matches(FIELDS))) return;
  if (target instanceof Element && !target.closest(`${FIELDS}, [data-keyboard-aware]`)) field.blur();
}

function followBackButton(): () => void {
  const listening = import("@capacitor/app")
    .then(({ App }) => App.addListener("backButton", () => void (handleBackButton() || App.minimizeApp())))
    .catch((error: unknown) => console.warn("[phone-shell] The shell does not report the back button:", error));
  return async () => (await listening)?.remove();
}

function followTouches(): () => void {
  document.documentElement.classList.add("is-ios");
  document.addEventListener("pointerdown", leaveField, true);
  return () => document.removeEventListener("pointerdown", leaveField, true);
}

export function usePhoneShell(): void {
  let stop = () => {};
  onMounted(() => {
    if (isAndroid) stop = followBackButton();
    if (isIOS) stop = followTouches();
  });
  onUnmounted(() => stop());
}
