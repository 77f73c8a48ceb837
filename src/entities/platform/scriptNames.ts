/**
 * The older client's scripts, in the order in which they build on each other. Each is compiled from legacy/NAME.ts.
 * Packages that the old site loaded beside them are part of the scripts that use them.
 */
const NAMES = ["functionsfirst", "btc17", "system16", "sdk", "actions", "kit", "api", "resoursesdbls", "resoursesdb"];

/** Relative to the page, which lies in a folder of its own in the desktop shell. */
export const pathOf = (name: string) => `./legacy/${name}.js`;
export const LEGACY_SCRIPTS = NAMES.map(pathOf);
