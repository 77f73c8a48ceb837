/** The key belongs to an input method, which makes one letter of several. Safari says so by the key's code only. */
export const isComposing = (event: KeyboardEvent): boolean => event.isComposing || event.keyCode === 229;
