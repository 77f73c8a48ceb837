import { escapeHtml } from "../article/clean";

/** HTML that the `markup` tag inserts without escaping. */
export class Markup {
  readonly #html: string;
  constructor(html = "") {
    this.#html = html;
  }
  toString = (): string => this.#html;
}

function toHtml(value: unknown): string {
  if (Array.isArray(value)) return value.map(toHtml).join("");
  return value instanceof Markup ? String(value) : escapeHtml(value === false ? "" : value);
}

/** A template tag for HTML. Escapes all values except `Markup` and lists of it. */
export const markup = (parts: TemplateStringsArray, ...values: unknown[]): Markup =>
  new Markup(String.raw({ raw: parts }, ...values.map(toHtml)));

/** Returns the first element. Scripts in it don't run. */
export function elementFrom(html: Markup): HTMLElement {
  const template = document.createElement("template");
  template.innerHTML = String(html);
  return template.content.firstElementChild as HTMLElement;
}
