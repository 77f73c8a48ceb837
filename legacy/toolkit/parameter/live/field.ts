import type { Parameter } from "../model";

/** A field on the page. */
export interface Field {
  parameter: Parameter;
  /** The elements that carry its id; the first one holds the others. */
  block: HTMLInputElement[];
  /** Draws it anew, for changes that its markup must follow. */
  redraw(): void;
}

export function mark({ block }: Field, isValid: boolean | string): void {
  for (const element of block) element.classList.toggle("error", isValid === false);
}

/** What a text on the page stands for: choices may be numbers. */
export const choiceOf = (choices: unknown[], text: string | null): unknown =>
  choices.find((choice) => String(choice) === text) ?? text;

/** Changes what is typed, and leaves the caret where it was. */
export function rewrite(input: HTMLInputElement, change: (text: string) => string): void {
  const text = input.value;
  const changed = change(text);
  if (changed === text) return;
  const caret = change(text.slice(0, input.selectionStart ?? text.length)).length;
  input.value = changed;
  if (document.activeElement === input) input.setSelectionRange(caret, caret);
}

/** While somebody types, but not within a word that the keyboard still composes. */
export function rewriteTyped(input: HTMLInputElement, change: (text: string) => string): void {
  input.addEventListener("input", (event) => (event as InputEvent).isComposing || rewrite(input, change));
  input.addEventListener("compositionend", () => rewrite(input, change));
}
