/** For elements that cover the page. Returns a function that removes the element and gives the focus back. */
export function createRemover(element: HTMLElement): () => void {
  const opener = document.activeElement as HTMLElement | null;
  return () => {
    const hadFocus = element.contains(document.activeElement);
    element.remove();
    if (hadFocus) opener?.focus({ preventScroll: true });
  };
}
