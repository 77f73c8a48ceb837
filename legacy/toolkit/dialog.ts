/** Questions and notices over the page. */
import type { Host } from "../corvel/host";
import { removerOf } from "./focus";
import { elementFrom, markup, Markup } from "./markup";
import { bgImagesCl } from "./pictures";
import { forCaller } from "./selection";

export interface DialogOptions {
  /** Markup, like `html`; the other texts are plain. */
  header?: string;
  html?: string;
  /** With fields for a question and its answers. */
  poll?: boolean;
  /** Of a switch that the callbacks read as `nomoreask`. */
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
  /** Closes only when the callback gives true. */
  wrap?: boolean;
  /** Once it has been refused, it isn't shown again. */
  id?: string;
  /** A refused one counts as accepted. */
  alltrue?: boolean;
  removescroll?: boolean;
  app?: Host;
}
type Answer = (dialog?: Dialog) => unknown;

/** One that is not shown has nothing but `nomoreask`. */
export interface Dialog {
  nomoreask: boolean;
  el?: ReturnType<typeof forCaller>;
  destroy?(): void;
  replacehtml?(html: string): void;
}

const MEMORY = "qu_rx";
/** A second click that was meant for the page doesn't close it. */
const OUTSIDE_MS = 500;
const FADE_MS = 200;

const page = globalThis as { app?: Host };
export const textOf = (key: string): string => page.app?.localization.e(key) || "";
export const icon = (name: string): Markup => markup`<i class="${name}" aria-hidden="true"></i>`;

/** The refused ones, or null where nothing can be stored. */
function readRefused(): Record<string, true> | null {
  let text: string | null;
  try {
    text = localStorage.getItem(MEMORY);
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
    localStorage.setItem(MEMORY, JSON.stringify({ ...readRefused(), [id]: true }));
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

/** Older pages make it with `new`. */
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
  /** Of its own parts: what the caller shows in it may have the same names. */
  const find = (selector: string) => element.querySelector<HTMLElement>(`.thwrapper > ${selector}`);
  const remove = removerOf(element);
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
  function answer(callback?: Answer, isRefusal = false): void {
    const result = callback?.(self);
    if (isRefusal && id) refuse(id);
    if (!callback || !wrap || result === true) destroy();
  }
  function toggle(this: HTMLElement): void {
    self.nomoreask = !self.nomoreask;
    this.setAttribute("aria-pressed", `${self.nomoreask}`);
    this.firstElementChild!.replaceWith(elementFrom(toggleIcon(self.nomoreask)));
  }
  function closeOutside(): void {
    let isOutside = false;
    element.addEventListener("mousedown", ({ target }) => (isOutside = target === layer));
    element.addEventListener("mouseup", () => isOutside && destroy());
  }

  Object.assign(self, {
    el: forCaller(element),
    destroy,
    replacehtml: (html: string) => void Object.assign(find(".body > .text") ?? {}, { innerHTML: html }),
  });
  find(".buttons .btn1")!.addEventListener("click", () => answer(success));
  find(".buttons .btn2")!.addEventListener("click", () => answer(fail, true));
  find("._close")!.addEventListener("click", () => answer(close, true));
  find(".nomoreaskWrapper")?.addEventListener("click", toggle);
  for (const clear of element.querySelectorAll<HTMLElement>(".thwrapper > .poll .clear"))
    clear.addEventListener("click", () => ((clear.previousElementSibling as HTMLInputElement).value = ""));
  element.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    destroy();
  });
  setTimeout(closeOutside, OUTSIDE_MS);

  document.body.append(element);
  if (locksPage) page.app?.actions?.offScroll();
  options.clbk?.(self.el!, self);
  options.render?.(self.el!);
  void bgImagesCl(element);
  element.animate({ opacity: [0, 1] }, FADE_MS);
  // styles may hide the buttons, and a callback may have chosen a field
  for (const target of [find(".buttons .btn1")!, element])
    if (!element.contains(document.activeElement)) target.focus();
  return self;
}
