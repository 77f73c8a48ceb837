import type { Parameter } from "../model";

/** A form field on the page. */
export interface Field {
  parameter: Parameter;
  /** The elements with the field's `pid`. The first one contains the others. */
  block: HTMLInputElement[];
  /** Renders the field again after changes that affect its HTML. */
  redraw(): void;
}

export function showValidity({ block }: Field, isValid: boolean | string): void {
  for (const element of block) element.classList.toggle("error", isValid === false);
}

/** Finds the choice for a text on the page. Choices may be numbers. */
export const choiceOf = (choices: unknown[], text: string | null): unknown =>
  choices.find((choice) => String(choice) === text) ?? text;

/** Replaces the input's text and keeps the position of the caret. */
export function rewrite(input: HTMLInputElement, change: (text: string) => string): void {
  const text = input.value;
  const changed = change(text);
  if (changed === text) return;
  const caret = change(text.slice(0, input.selectionStart ?? text.length)).length;
  input.value = changed;
  if (document.activeElement === input) input.setSelectionRange(caret, caret);
}

/** Applies `change` while the user types, but not during the composition of a word. */
export function rewriteTyped(input: HTMLInputElement, change: (text: string) => string): void {
  input.addEventListener("input", (event) => (event as InputEvent).isComposing || rewrite(input, change));
  input.addEventListener("compositionend", () => rewrite(input, change));
}
