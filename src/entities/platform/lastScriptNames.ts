import { pathOf } from "./scriptNames";

/** For pages of the older client only. They come in this order once the chat rests, and nobody waits for them. */
export const LAST_LEGACY_SCRIPTS = ["functions", "media", "widgets", "buildChat", "corvel"].map(pathOf);
