/** Keeps the focus in an open dialog or menu, and returns it to the previous element afterwards. */
import { onBeforeUnmount, onMounted, watch, type Ref } from "vue";

const FOCUSABLE = ["a[href]", "button", "input", "select", "textarea", "summary", "[tabindex]"]
  .map((selector) => `${selector}:not(:disabled, [tabindex="-1"])`)
  .join();

const focusableIn = (panel: HTMLElement) =>
  [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((element) => element.getClientRects().length > 0);

/** The newest last. */
const openPanels: HTMLElement[] = [];
/** When the focused element was removed from the page, Tab leads into the newest panel instead of behind it. */
function focusOpenPanel(event: KeyboardEvent): void {
  const panel = openPanels.at(-1);
  if (event.key !== "Tab" || document.activeElement !== document.body || !panel) return;
  event.preventDefault();
  panel.focus();
}

interface Options {
  /** The panel itself gets the focus, not its first button: a panel that opens while the user types must not take a key press. */
  focusesPanel?: boolean;
}

export function useFocusTrap(panel: Ref<HTMLElement | null>, isOpen: () => boolean, { focusesPanel }: Options = {}) {
  let previous: HTMLElement | null = null;
  /** Focused when the panel opened. By the time it is rendered, one of its fields may have the focus. */
  let opener: HTMLElement | null = null;
  watch(isOpen, (open) => open && (opener = document.activeElement as HTMLElement | null), {
    flush: "sync",
    immediate: true,
  });
  let openPanel: HTMLElement | null = null; // stays on the page while it fades out

  function takeFocus(): void {
    openPanel = panel.value;
    if (!openPanel) return;
    openPanels.push(openPanel);
    document.addEventListener("keydown", focusOpenPanel); // a second call has no effect
    previous = openPanel.contains(document.activeElement) ? opener : (document.activeElement as HTMLElement | null);
    // the text of a read-only field would be selected, and Enter on a summary could reveal a key
    const first = focusableIn(openPanel).find((element) => !element.matches("[readonly], summary"));
    const target = focusesPanel ? openPanel : (first ?? openPanel);
    target.focus();
  }

  function leave(): void {
    returnFocus();
    openPanel?.setAttribute("aria-hidden", "true"); // screen readers would still find it while it fades out
  }

  /** A focus that has moved outside the panel stays there. Never scrolls: the previous element may be a message far up. */
  function returnFocus(): void {
    if (openPanel && openPanels.includes(openPanel)) openPanels.splice(openPanels.indexOf(openPanel), 1);
    const active = document.activeElement;
    const isFree = !active || active === document.body || openPanel?.contains(active);
    if (isFree && previous?.isConnected) previous.focus({ preventScroll: true });
    else if (isFree) (active as HTMLElement | null)?.blur(); // at once, so that a page title can take the focus
    previous = null;
  }

  /** For the panel's keydown event: Tab and Shift+Tab stay in the panel. */
  function trapTab(event: KeyboardEvent): void {
    if (event.key !== "Tab" || !panel.value) return;
    const elements = focusableIn(panel.value);
    const active = document.activeElement;
    const [edge, target] = event.shiftKey ? [elements[0], elements.at(-1)] : [elements.at(-1), elements[0]];
    if (!target || (active !== edge && active !== panel.value)) return;
    event.preventDefault();
    target.focus();
  }

  onMounted(() => watch(isOpen, (open) => (open ? takeFocus() : leave()), { flush: "post", immediate: true }));
  onBeforeUnmount(returnFocus);
  return { returnFocus, trapTab };
}
