/** What is shown for a moment, and goes by itself. */
import { clearStringXss, rifticker } from "../lib/index";
import { elementFrom, markup, Markup } from "./markup";
import { elementsOf, type Elements } from "./selection";

interface MessageOptions {
  action?: { text: string; do(): void };
  class?: string;
}

const SHOWN_MS = 5000;
const LEAVING_MS = 300;

/** Gives the function that removes the message. With the delay "inf" it stays until then. */
export function sitemessage(
  message?: string | null,
  whenGone?: (() => void) | null,
  delay: number | "inf" = SHOWN_MS,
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
    setTimeout(() => element.remove(), LEAVING_MS);
    whenGone?.();
  }
  element.querySelector("button")?.addEventListener("click", () => {
    action!.do();
    remove();
  });
  document.body.append(element);
  setTimeout(() => isShown && element.classList.remove("removing"));
  if (delay !== "inf") timer = setTimeout(remove, delay ?? SHOWN_MS);
  return remove;
}

const CHECKED_MS = 900;

/** Confirms what has been done. */
export function successCheck({ el }: { el?: Elements } = {}): void {
  const element = elementFrom(
    markup`<div class="successCheck"><div class="successCheckWrapper"><div><div class="chw"><svg viewBox="0 0 48 48" fill="transparent" stroke="#a4a4a4"><path d="M10 25l10 10 18-22"/></svg></div><div class="text">SUCCESS</div></div></div></div>`,
  );
  rifticker.add(() => {
    (elementsOf(el)[0] ?? document.body).append(element);
    element.querySelector("svg")!.classList.add("animate");
    rifticker.add(() => element.classList.add("active"));
  });
  setTimeout(() => rifticker.add(() => element.classList.remove("active")), CHECKED_MS);
  setTimeout(() => rifticker.add(() => element.remove()), CHECKED_MS + LEAVING_MS);
}
