import "#shared/lib/loading/polyfills";
import * as lib from "./lib/index";

Object.assign(globalThis, lib);
