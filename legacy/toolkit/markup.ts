import { escapeHtml } from "../article/clean";

/** Markup that may stand in other markup as it is. */
export class Markup {
  readonly #html: string;
  constructor(html = "") {
    this.#html = html;
  }
  toString = (): string => this.#html;
}

function shown(value: unknown): string {
  if (Array.isArray(value)) return value.map(shown).join("");
  return value instanceof Markup ? String(value) : escapeHtml(value === false ? "" : value);
}

/** What is put in stays a text, in an attribute too, whoever wrote it. */
export const markup = (parts: TemplateStringsArray, ...values: unknown[]): Markup =>
  new Markup(String.raw({ raw: parts }, ...values.map(shown)));

/** The first element of it. Scripts in it don't run. */
export function elementFrom(html: Markup): HTMLElement {
  const template = document.createElement("template");
  template.innerHTML = String(html);
  return template.content.firstElementChild as HTMLElement;
}
