/** A translation takes no longer: what has changed since may be shown with the words from before. */
const TRANSLATION_MS = 10_000;

/**
 * A browser that translates the page puts an element in place of each text. What changes afterwards would do so out of
 * sight, and the old words would stay for ever: it takes its place again, and is translated anew.
 */
export function keepTranslationFresh(): void {
  const places = new WeakMap<Node, HTMLElement>();
  const changedAt = new WeakMap<Node, number>();
  const showAgain = (text: Text) => {
    changedAt.delete(text);
    places.get(text)?.replaceWith(text);
  };
  const changed = new MutationObserver((changes) => {
    for (const { target } of changes) showAgain(target as Text);
  });
  const translated = new MutationObserver((changes) => {
    for (const { type, target, removedNodes, addedNodes, previousSibling, nextSibling } of changes) {
      if (type === "characterData") changedAt.set(target, performance.now());
      const [text] = removedNodes;
      // the element may have been put beside the text before that was taken out
      const place = [addedNodes[0], previousSibling, nextSibling].find(
        (node) => node instanceof HTMLElement && node.localName === "font",
      );
      if (!(text instanceof Text && place)) continue;
      places.set(text, place as HTMLElement);
      changed.observe(text, { characterData: true });
      if (performance.now() - (changedAt.get(text) ?? -Infinity) < TRANSLATION_MS) showAgain(text);
    }
  });
  translated.observe(document.body, { childList: true, characterData: true, subtree: true });

  // what is to appear before a text goes before what stands in its place; the browser would refuse
  const { insertBefore } = Node.prototype;
  Node.prototype.insertBefore = function <T extends Node>(this: Node, node: T, next: Node | null): T {
    const place = next && next.parentNode !== this && places.get(next);
    return insertBefore.call(this, node, place || next) as T;
  };
}
