/** Pages of the older client pass elements that are wrapped by jQuery, and expect such elements back. */
interface Selection extends ArrayLike<HTMLElement> {
  on(type: string, handler: (event: Event) => void): unknown;
}
export type Elements = Element | Window | ArrayLike<Element>;

const page = globalThis as { jQuery?: (elements: Elements) => Selection };

/** Forms and windows have a `length`, too, so they are recognized first. */
export function elementsOf(value?: Elements | null): HTMLElement[] {
  if (!value) return [];
  return ("nodeType" in value || "document" in value ? [value] : Array.from(value)) as HTMLElement[];
}

/** Wraps an element for the caller if the page has jQuery. */
export const forCaller = (element: Elements) => page.jQuery?.(element) ?? element;

/** Also handles events from jQuery's `trigger`, most of which don't reach normal event listeners. */
export function listen(element: HTMLElement, type: string, handler: (event: Event) => void): void {
  if (page.jQuery) page.jQuery(element).on(type, handler);
  else element.addEventListener(type, handler);
}
