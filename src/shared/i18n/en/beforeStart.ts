/** Texts for a page whose application could not be loaded. */
export const beforeStart = {
  "boot.partMissing": "Part of the app couldn't be loaded.",
  "boot.retry": "Retry",
};
