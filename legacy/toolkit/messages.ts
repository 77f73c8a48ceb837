/** Short messages that disappear by themselves. */
import { clearStringXss, rifticker } from "../lib/index";
import { elementFrom, markup, Markup } from "./markup";
import { elementsOf, type Elements } from "./selection";

interface MessageOptions {
  action?: { text: string; do(): void };
  class?: string;
}

const DEFAULT_DELAY_MS = 5000;
const FADE_MS = 300;

/** Returns a function that removes the message. With the delay "inf", the message stays until then. */
export function sitemessage(
  message?: string | null,
  onRemoved?: (() => void) | null,
  delay: number | "inf" = DEFAULT_DELAY_MS,
  { action, class: names }: MessageOptions = {},
): () => void {
  const text = new Markup(clearStringXss(String(message ?? "")));
  const button = action
    ? markup`<div class="action"><button type="button" class="black">${action.text}</button></div>`
    : "";
  const element = elementFrom(
    markup`<div class="sitemessage remove_now removing ${names}" role="status"><div class="text">${text}</div>${button}</div>`,
  );
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isShown = true;

  function remove(): void {
    if (!isShown) return;
    isShown = false;
    clearTimeout(timer);
    element.classList.add("removing");
    setTimeout(() => element.remove(), FADE_MS);
    onRemoved?.();
  }
  element.querySelector("button")?.addEventListener("click", () => {
    action!.do();
    remove();
  });
  document.body.append(element);
  setTimeout(() => isShown && element.classList.remove("removing"));
  if (delay !== "inf") timer = setTimeout(remove, delay ?? DEFAULT_DELAY_MS);
  return remove;
}

const CHECK_MARK_MS = 900;

/** Shows a check mark after a successful action. */
export function successCheck({ el }: { el?: Elements } = {}): void {
  const element = elementFrom(
    markup`<div class="successCheck"><div class="successCheckWrapper"><div><div class="chw"><svg viewBox="0 0 48 48" fill="transparent" stroke="#a4a4a4"><path d="M10 25l10 10 18-22"/></svg></div><div class="text">SUCCESS</div></div></div></div>`,
  );
  rifticker.add(() => {
    (elementsOf(el)[0] ?? document.body).append(element);
    element.querySelector("svg")!.classList.add("animate");
    rifticker.add(() => element.classList.add("active"));
  });
  setTimeout(() => rifticker.add(() => element.classList.remove("active")), CHECK_MARK_MS);
  setTimeout(() => rifticker.add(() => element.remove()), CHECK_MARK_MS + FADE_MS);
}
