import { pathOf } from "./scriptNames";

/** Needed only by pages of the older client. They are loaded in this order once the page is idle. */
export const LAST_LEGACY_SCRIPTS = ["functions", "media", "widgets", "buildChat", "corvel"].map(pathOf);
