import { loadTexts } from "#shared/i18n/dictionaries";

// The page has the texts before anything is shown.
await Promise.all([loadTexts("en"), loadTexts("ru")]);
