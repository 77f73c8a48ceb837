/** The longest time a translation takes. A text that changes meanwhile is replaced with its old translation. */
const MAX_TRANSLATION_MS = 10_000;

/**
 * A browser that translates the page replaces each text node by a `font` element. Vue goes on updating the removed text node, so
 * the page would keep the old words. When the text changes, this puts the node back, and the browser translates it again.
 */
export function keepTranslationFresh(): void {
  /** The elements that replace the text nodes. */
  const translations = new WeakMap<Node, HTMLElement>();
  const changedAt = new WeakMap<Node, number>();
  const restore = (text: Text) => {
    changedAt.delete(text);
    translations.get(text)?.replaceWith(text);
  };
  const changed = new MutationObserver((changes) => {
    for (const { target } of changes) restore(target as Text);
  });
  const translated = new MutationObserver((changes) => {
    for (const { type, target, removedNodes, addedNodes, previousSibling, nextSibling } of changes) {
      if (type === "characterData") changedAt.set(target, performance.now());
      const [text] = removedNodes;
      // some browsers insert the element beside the text before they remove the text
      const translation = [addedNodes[0], previousSibling, nextSibling].find(
        (node) => node instanceof HTMLElement && node.localName === "font",
      );
      if (!(text instanceof Text && translation)) continue;
      translations.set(text, translation as HTMLElement);
      changed.observe(text, { characterData: true });
      if (performance.now() - (changedAt.get(text) ?? -Infinity) < MAX_TRANSLATION_MS) restore(text);
    }
  });
  translated.observe(document.body, { childList: true, characterData: true, subtree: true });

  // Vue inserts new nodes before a text node. When that node was replaced, the browser would throw.
  const { insertBefore } = Node.prototype;
  Node.prototype.insertBefore = function <T extends Node>(this: Node, node: T, next: Node | null): T {
    const translation = next && next.parentNode !== this && translations.get(next);
    return insertBefore.call(this, node, translation || next) as T;
  };
}
