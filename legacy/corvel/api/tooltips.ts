/** Tooltips beside an element, or as a sheet at the bottom of the screen on phones. */
import { tooltip as attach, tooltipMobileDialog } from "../../toolkit/index";
import { elementsOf, type Elements } from "../../toolkit/selection";
import type { Host } from "../host";

interface TooltipSettings {
  /** Shows a sheet, as on phones. */
  dlg?: boolean;
  theme?: string;
}
type Ready = (tooltip: Elements, element: Elements | null, close: () => void) => void;

/** Removes the click listener of an earlier call, so that one click opens only one sheet. */
const clickListeners = new WeakMap<HTMLElement, AbortController>();

export function createTooltips(app: Host) {
  /** Opens a sheet now and at every click. Later calls for the element do nothing, unless `isRepeatable` was set. */
  function mobiletooltip(
    element: Elements,
    content: () => string,
    ready?: Ready,
    _settings?: TooltipSettings | null,
    isRepeatable?: boolean,
  ): void {
    const [origin] = elementsOf(element);
    if (origin.hasAttribute("mobiletooltip")) return;
    const open = () =>
      void tooltipMobileDialog({
        html: content(),
        app,
        clbk: (selection, sheet) => ready?.(selection, null, sheet.destroy!),
      });
    clickListeners.get(origin)?.abort();
    const listener = new AbortController();
    clickListeners.set(origin, listener);
    open();
    origin.addEventListener("click", open, { signal: listener.signal });
    if (!isRepeatable) origin.setAttribute("mobiletooltip", "true");
  }

  function tooltip(
    element: Elements,
    content: () => string,
    ready?: Ready,
    settings?: TooltipSettings | null,
    isRepeatable?: boolean,
  ): Elements {
    if (app.mobileview || app.television || settings?.dlg) {
      mobiletooltip(element, content, ready, settings, isRepeatable);
      return element;
    }
    if (elementsOf(element)[0].classList.contains("tooltipstered")) return element;
    const attached = attach({
      el: element,
      content,
      options: { theme: settings?.theme ?? "lighttooltip", position: "left", maxWidth: 270, autoClose: true },
      clbk: ({ el }) => ready?.(el, element, attached.close),
    });
    attached.instance.open();
    return element;
  }

  return { tooltip, mobiletooltip };
}
