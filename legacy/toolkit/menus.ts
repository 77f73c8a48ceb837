/** Menus, shown as a list or as a sheet at the bottom of the screen on phones. */
import { dialog, icon, textOf, type Dialog, type DialogOptions } from "./dialog";
import { markup, Markup } from "./markup";
import { elementsOf } from "./selection";

interface MenuItem {
  /** As HTML. */
  text: string;
  class?: string;
  /** Must call `close` to close the menu. */
  action?(close: () => void): void;
}

export function menuDialog({ items = [], clbk, ...options }: DialogOptions & { items?: MenuItem[] }): Dialog {
  const entries = items.map(
    ({ text, class: names }, i) =>
      markup`<button type="button" class="item ${names}" item="${i}">${new Markup(text)}</button>`,
  );
  const closing = markup`<div class="closeButton"><button type="button" class="item itemclose">${icon("far fa-times-circle")} ${textOf("close")}</button></div>`;
  return dialog({
    ...options,
    class: "menudialog",
    wrap: true,
    html: String(markup`<div class="mobiledialogcontent customscroll">${entries}</div>${closing}`),
    clbk: (selection, menu) => {
      const [element] = elementsOf(selection);
      element.addEventListener("click", (event) => {
        const entry = (event.target as Element).closest("button.item");
        if (entry) event.stopPropagation();
        const item = items[Number(entry?.getAttribute("item") ?? -1)];
        if (item?.action) item.action(menu.destroy!);
        else menu.destroy!();
      });
      element.querySelector<HTMLElement>(".item")!.focus();
      clbk?.(selection, menu);
    },
  });
}

const ANIMATION_DELAY_MS = 20;

/** Replaces tooltips on phones. */
export function tooltipMobileDialog({ html = "", clbk, destroy, ...options }: DialogOptions): Dialog {
  const statusbar = options.app?.mobile?.statusbar;
  const style = statusbar?.status;
  const closing = markup`<div class="closeButton"><button type="button" class="button ghost">${icon("far fa-times-circle")} ${textOf("close")}</button></div>`;
  return dialog({
    ...options,
    class: "tooltipMobileDialog",
    wrap: true,
    html: String(markup`<div class="mobiledialogcontent">${new Markup(html)}</div>${closing}`),
    clbk: (selection, sheet) => {
      const [element] = elementsOf(selection);
      element.querySelector(".text > .closeButton:last-child > .button")!.addEventListener("click", sheet.destroy!);
      setTimeout(() => element.classList.add("animend"), ANIMATION_DELAY_MS);
      statusbar?.gallerybackground?.();
      clbk?.(selection, sheet);
    },
    destroy: (sheet) => {
      const restore = style && (statusbar as Record<string, unknown>)[style];
      if (typeof restore === "function") restore.call(statusbar);
      destroy?.(sheet);
    },
  });
}
