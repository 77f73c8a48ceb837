/**
 * The older client's scripts in the order of their dependencies. Each is compiled from legacy/NAME.ts, with the
 * packages that it uses.
 */
const NAMES = ["functionsfirst", "btc17", "system16", "sdk", "actions", "kit", "api", "resoursesdbls", "resoursesdb"];

/** Relative to the page, since the desktop shell serves it from a subfolder. */
export const pathOf = (name: string) => `./legacy/${name}.js`;
export const LEGACY_SCRIPTS = NAMES.map(pathOf);
