/** The older client's pages hand in, and expect, elements that their document-scripting library has wrapped. */
interface Selection extends ArrayLike<HTMLElement> {
  on(type: string, handler: (event: Event) => void): unknown;
}
export type Elements = Element | Window | ArrayLike<Element>;

const page = globalThis as { jQuery?: (elements: Elements) => Selection };

/** A form and a window have a length too, so these come first. */
export function elementsOf(value?: Elements | null): HTMLElement[] {
  if (!value) return [];
  return ("nodeType" in value || "document" in value ? [value] : Array.from(value)) as HTMLElement[];
}

/** What callers get: a selection, or the element on a page without the library. */
export const forCaller = (element: Elements) => page.jQuery?.(element) ?? element;

/** Hears what the library's `trigger` raises as well: most of that never reaches a listener of the DOM. */
export function listen(element: HTMLElement, type: string, handler: (event: Event) => void): void {
  if (page.jQuery) page.jQuery(element).on(type, handler);
  else element.addEventListener(type, handler);
}
