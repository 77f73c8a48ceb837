import { loadTexts } from "#shared/i18n/dictionaries";

// The page loads its texts before it shows anything, so the tests do, too.
await Promise.all([loadTexts("en"), loadTexts("ru")]);
