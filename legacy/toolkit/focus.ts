/** For what covers the page. Gives a function that removes the element, and the keyboard is where it was before. */
export function removerOf(element: HTMLElement): () => void {
  const opener = document.activeElement as HTMLElement | null;
  return () => {
    const hadFocus = element.contains(document.activeElement);
    element.remove();
    if (hadFocus) opener?.focus({ preventScroll: true });
  };
}
