/** Utility functions that the other scripts use, so pages load this one first. */
import "#shared/lib/loading/polyfills";
import * as lib from "./lib/index";

Object.assign(globalThis, lib);
