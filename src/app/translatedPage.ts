/**
 * A browser that translates the page puts an element in place of each text. What changes afterwards would do so out of
 * sight, and the old words would stay for ever: it takes its place again, and is translated anew.
 */
export function keepTranslationFresh(): void {
  const places = new WeakMap<Node, HTMLElement>();
  const changed = new MutationObserver((changes) => {
    for (const { target } of changes) places.get(target)?.replaceWith(target);
  });
  const translated = new MutationObserver((changes) => {
    for (const { removedNodes, addedNodes } of changes) {
      const [text, place] = [removedNodes[0], addedNodes[0]];
      if (!(text instanceof Text && place instanceof HTMLElement && place.localName === "font")) continue;
      places.set(text, place);
      changed.observe(text, { characterData: true });
    }
  });
  translated.observe(document.body, { childList: true, subtree: true });
}
