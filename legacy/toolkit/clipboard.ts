import { trim } from "../lib/index";
import { elementsOf, type Elements } from "./selection";

/** Returns whether the text was copied. */
export function copycleartext(text: string): boolean {
  const focused = document.activeElement as HTMLElement | null;
  const field = Object.assign(document.createElement("textarea"), { value: text });
  field.style.position = "fixed"; // otherwise the page would scroll to it
  document.body.append(field);
  field.select();
  try {
    return document.execCommand("copy");
  } catch (error) {
    console.warn("[toolkit] not copied:", error);
    return false;
  } finally {
    field.remove();
    focused?.focus({ preventScroll: true });
  }
}

export function copyText(selection: Elements): boolean {
  const [element] = elementsOf(selection);
  return copycleartext(
    trim(element.getAttribute("text") || element.textContent || (element as HTMLInputElement).value),
  );
}
