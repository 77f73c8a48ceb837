/** Whether Ctrl, or Cmd on a Mac, is pressed with this letter; where others are written, with the key in its place. */
export function isShortcut({ ctrlKey, metaKey, altKey, shiftKey, key, code }: KeyboardEvent, letter: string): boolean {
  if (ctrlKey === metaKey || altKey || shiftKey) return false;
  return /^[a-z]$/i.test(key) ? key.toLowerCase() === letter : code === `Key${letter.toUpperCase()}`;
}
