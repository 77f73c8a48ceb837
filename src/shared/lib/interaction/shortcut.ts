/** Whether Ctrl, or Cmd on a Mac, is pressed with this letter. On a Russian or Greek keyboard, the key's position counts. */
export function isShortcut({ ctrlKey, metaKey, altKey, shiftKey, key, code }: KeyboardEvent, letter: string): boolean {
  if (ctrlKey === metaKey || altKey || shiftKey) return false;
  return /^[a-z]$/i.test(key) ? key.toLowerCase() === letter : code === `Key${letter.toUpperCase()}`;
}
