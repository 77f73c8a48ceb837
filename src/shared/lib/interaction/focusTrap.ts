/** Dialogs and menus keep the keyboard while they are open, and give the focus back to where it was. */
import { onBeforeUnmount, onMounted, watch, type Ref } from "vue";

const FOCUSABLE = ["a[href]", "button", "input", "select", "textarea", "summary", "[tabindex]"]
  .map((selector) => `${selector}:not(:disabled, [tabindex="-1"])`)
  .join();

const focusableIn = (panel: HTMLElement) =>
  [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((element) => element.getClientRects().length > 0);

/** The newest last. */
const openPanels: HTMLElement[] = [];
/** What had the focus may be gone from the page: Tab then leads into the newest panel, not behind it. */
function bringBack(event: KeyboardEvent): void {
  const panel = openPanels.at(-1);
  if (event.key !== "Tab" || document.activeElement !== document.body || !panel) return;
  event.preventDefault();
  panel.focus();
}

interface Options {
  /** The panel itself gets the focus, not its first button: it may open while somebody types. */
  onPanel?: boolean;
}

export function useFocusTrap(panel: Ref<HTMLElement | null>, isOpen: () => boolean, { onPanel }: Options = {}) {
  let before: HTMLElement | null = null;
  /** As it opened: by the time the panel is drawn, a field in it may have taken the focus. */
  let opener: HTMLElement | null = null;
  watch(isOpen, (open) => open && (opener = document.activeElement as HTMLElement | null), {
    flush: "sync",
    immediate: true,
  });
  let held: HTMLElement | null = null; // it is still on the page while it fades out

  function takeFocus(): void {
    held = panel.value;
    if (!held) return;
    openPanels.push(held);
    document.addEventListener("keydown", bringBack); // has no effect when it listens already
    before = held.contains(document.activeElement) ? opener : (document.activeElement as HTMLElement | null);
    // a link to copy would open marked, and the next Enter would unfold what may be a key
    const first = focusableIn(held).find((element) => !element.matches("[readonly], summary"));
    ((!onPanel && first) || held).focus();
  }

  function leave(): void {
    giveFocusBack();
    held?.setAttribute("aria-hidden", "true"); // a screen reader would still find what fades out
  }

  /** Leaves the focus alone when it has gone elsewhere meanwhile, and a chat where it is: the message may be far up by now. */
  function giveFocusBack(): void {
    if (held && openPanels.includes(held)) openPanels.splice(openPanels.indexOf(held), 1);
    const active = document.activeElement;
    const isFree = !active || active === document.body || held?.contains(active);
    if (isFree && before?.isConnected) before.focus({ preventScroll: true });
    else if (isFree) (active as HTMLElement | null)?.blur(); // not only once the panel has faded out: a title may take it
    before = null;
  }

  /** For the panel's keydown event: Tab goes round in it. */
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
  onBeforeUnmount(giveFocusBack);
  return { giveFocusBack, trapTab };
}
