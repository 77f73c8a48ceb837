/** What is told beside an element, or at the bottom of a phone. */
import { tooltip as attach, tooltipMobileDialog } from "../../toolkit/index";
import { elementsOf, type Elements } from "../../toolkit/selection";
import type { Host } from "../host";

interface TooltipSettings {
  /** As at the bottom of a phone. */
  dlg?: boolean;
  theme?: string;
}
type Ready = (tooltip: Elements, element: Elements | null, close: () => void) => void;

/** Ends what opens a sheet again: who asks at each click gets one of them. */
const reopening = new WeakMap<HTMLElement, AbortController>();

export function tooltips(app: Host) {
  /** Opens at once, and again after a click. */
  function mobiletooltip(
    element: Elements,
    content: () => string,
    ready?: Ready,
    _settings?: TooltipSettings | null,
    isUnmarked?: boolean,
  ): void {
    const [origin] = elementsOf(element);
    if (origin.hasAttribute("mobiletooltip")) return;
    const open = () =>
      void tooltipMobileDialog({
        html: content(),
        app,
        clbk: (selection, sheet) => ready?.(selection, null, sheet.destroy!),
      });
    reopening.get(origin)?.abort();
    const ending = new AbortController();
    reopening.set(origin, ending);
    open();
    origin.addEventListener("click", open, { signal: ending.signal });
    if (!isUnmarked) origin.setAttribute("mobiletooltip", "true");
  }

  function tooltip(
    element: Elements,
    content: () => string,
    ready?: Ready,
    settings?: TooltipSettings | null,
    isUnmarked?: boolean,
  ): Elements {
    if (app.mobileview || app.television || settings?.dlg) {
      mobiletooltip(element, content, ready, settings, isUnmarked);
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
