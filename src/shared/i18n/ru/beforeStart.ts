/** Texts for a page whose application could not be loaded. */
export const beforeStart = {
  "boot.partMissing": "Часть приложения не загрузилась.",
  "boot.retry": "Повторить",
};
