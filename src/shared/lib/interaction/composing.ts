/** Whether an input method (IME) handles the key, as for Chinese. In Safari only the key code says so. */
export const isComposing = (event: KeyboardEvent): boolean => event.isComposing || event.keyCode === 229;
