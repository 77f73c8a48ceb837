/** Modal dialogs for questions and messages. */
import type { Host } from "../corvel/host";
import { createRemover } from "./focus";
import { elementFrom, markup, Markup } from "./markup";
import { bgImagesCl } from "./pictures";
import { forCaller } from "./selection";

export interface DialogOptions {
  /** HTML, like `html`. All other texts are plain. */
  header?: string;
  html?: string;
  /** Shows fields for creating a poll. */
  poll?: boolean;
  /** The text of a switch. Callbacks can read its state from `nomoreask`. */
  nomoreask?: string;
  btn1text?: string;
  btn2text?: string;
  class?: string;
  success?: Answer;
  fail?: Answer;
  close?: Answer;
  destroy?(dialog: Dialog): void;
  onDestroy?(): void;
  clbk?(element: ReturnType<typeof forCaller>, dialog: Dialog): void;
  render?(element: ReturnType<typeof forCaller>): void;
  /** Closes the dialog only if the callback returns true. */
  wrap?: boolean;
  /** If the user refuses a dialog with an id, it is never shown again. */
  id?: string;
  /** Calls `success` instead of showing a dialog that was refused before. */
  alltrue?: boolean;
  removescroll?: boolean;
  app?: Host;
}
type Answer = (dialog?: Dialog) => unknown;

/** If the dialog isn't shown, it has only `nomoreask`. */
export interface Dialog {
  nomoreask: boolean;
  el?: ReturnType<typeof forCaller>;
  destroy?(): void;
  replacehtml?(html: string): void;
}

const REFUSED_KEY = "qu_rx";
/** The backdrop ignores clicks at first, since a double click on the page must not close the dialog. */
const BACKDROP_DELAY_MS = 500;
const FADE_MS = 200;

const page = globalThis as { app?: Host };
export const textOf = (key: string): string => page.app?.localization.e(key) || "";
export const icon = (name: string): Markup => markup`<i class="${name}" aria-hidden="true"></i>`;

/** The ids of refused dialogs, or null if local storage is blocked. */
function readRefused(): Record<string, true> | null {
  let text: string | null;
  try {
    text = localStorage.getItem(REFUSED_KEY);
  } catch {
    return null;
  }
  try {
    return { ...JSON.parse(text!) };
  } catch {
    return {};
  }
}

function refuse(id: string): void {
  try {
    localStorage.setItem(REFUSED_KEY, JSON.stringify({ ...readRefused(), [id]: true }));
  } catch (error) {
    console.warn("[dialog] not remembered:", error);
  }
}

const clearIcon = markup`<button type="button" class="clear">${icon("fas fa-times")}</button>`;
const pollItem = (number: number) =>
  markup`<div class="poll-item" id="poll-item-${number}"><input type="text" class="input" elements="poll-input-item-${number}">${clearIcon}</div>`;
const pollEditor = markup`<div class="poll"><div class="question description">Question</div><div class="title"><input type="text" class="input" elementsid="input_poll_title">${clearIcon}</div><div class="options description">Poll options</div>${[1, 2, 3, 4, 5].map(pollItem)}</div>`;

const toggleIcon = (isOn: boolean) => icon(isOn ? "fas fa-check-circle" : "far fa-circle");

function draw({ header, html, poll, nomoreask, btn1text, btn2text, class: names, id }: DialogOptions): HTMLElement {
  const refusal = btn2text || textOf("dcancel") || (id ? "Don't Show Anymore" : "");
  const parts = [
    header ? markup`<div class="header"><div class="text">${new Markup(header)}</div></div>` : "",
    poll ? pollEditor : "",
    html ? markup`<div class="body"><div class="text">${new Markup(html)}</div></div>` : "",
    nomoreask
      ? markup`<button type="button" class="nomoreaskWrapper" aria-pressed="true">${toggleIcon(true)}<span>${nomoreask}</span></button>`
      : "",
    markup`<div class="buttons"><div class="btn2wr"><button type="button" class="btn2 medium" elementsid="dialog_btn2">${refusal}</button></div><div class="btn1wr"><button type="button" class="btn1 medium" elementsid="dialog_btn1">${btn1text || textOf("daccept")}</button></div></div>`,
    markup`<button type="button" class="_close" elementsid="dialog_close" aria-label="${textOf("close")}">${icon("fas fa-times")}</button>`,
  ];
  return elementFrom(
    markup`<div class="dialog ${names}" role="dialog" aria-modal="true" tabindex="-1"><div class="wrapper table"><div class="secondwrapper"><div class="thwrapper">${parts}</div></div></div></div>`,
  );
}

/** Older pages call this with `new`. */
export function dialog(options: DialogOptions = {}): Dialog {
  const { id, app, wrap, success, fail, close } = options;
  const self: Dialog = { nomoreask: Boolean(options.nomoreask) };
  if (id) {
    const refused = readRefused();
    if (refused && Object.hasOwn(refused, id) && options.alltrue) success?.();
    if (!refused || Object.hasOwn(refused, id)) return self;
  }
  const element = draw(options);
  const layer = element.querySelector(".secondwrapper");
  /** Searches only the dialog's own elements, since the caller's content may use the same class names. */
  const find = (selector: string) => element.querySelector<HTMLElement>(`.thwrapper > ${selector}`);
  const remove = createRemover(element);
  const locksPage = options.removescroll && app && !document.documentElement.classList.contains("nooverflow");
  let isOpen = true;

  function destroy(): void {
    if (!isOpen) return;
    isOpen = false;
    options.destroy?.(self);
    remove();
    if (locksPage) page.app?.actions?.onScroll();
    options.onDestroy?.();
  }
  function callAndClose(callback?: Answer, isRefusal = false): void {
    const result = callback?.(self);
    if (isRefusal && id) refuse(id);
    if (!callback || !wrap || result === true) destroy();
  }
  function toggle(this: HTMLElement): void {
    self.nomoreask = !self.nomoreask;
    this.setAttribute("aria-pressed", `${self.nomoreask}`);
    this.firstElementChild!.replaceWith(elementFrom(toggleIcon(self.nomoreask)));
  }
  function closeOnBackdropClick(): void {
    let startedOnBackdrop = false;
    element.addEventListener("mousedown", ({ target }) => (startedOnBackdrop = target === layer));
    element.addEventListener("mouseup", () => startedOnBackdrop && destroy());
  }

  Object.assign(self, {
    el: forCaller(element),
    destroy,
    replacehtml: (html: string) => void Object.assign(find(".body > .text") ?? {}, { innerHTML: html }),
  });
  find(".buttons .btn1")!.addEventListener("click", () => callAndClose(success));
  find(".buttons .btn2")!.addEventListener("click", () => callAndClose(fail, true));
  find("._close")!.addEventListener("click", () => callAndClose(close, true));
  find(".nomoreaskWrapper")?.addEventListener("click", toggle);
  for (const clear of element.querySelectorAll<HTMLElement>(".thwrapper > .poll .clear"))
    clear.addEventListener("click", () => ((clear.previousElementSibling as HTMLInputElement).value = ""));
  element.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    destroy();
  });
  setTimeout(closeOnBackdropClick, BACKDROP_DELAY_MS);

  document.body.append(element);
  if (locksPage) page.app?.actions?.offScroll();
  options.clbk?.(self.el!, self);
  options.render?.(self.el!);
  void bgImagesCl(element);
  element.animate({ opacity: [0, 1] }, FADE_MS);
  // the buttons may be hidden by styles, and a callback may have focused a field
  for (const target of [find(".buttons .btn1")!, element])
    if (!element.contains(document.activeElement)) target.focus();
  return self;
}
