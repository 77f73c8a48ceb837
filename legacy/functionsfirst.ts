import "#shared/lib/polyfills";
import * as lib from "./lib/index";

Object.assign(globalThis, lib);
