import "../src/shared/lib/polyfills.ts";
import * as lib from "./lib/index.ts";

Object.assign(globalThis, lib);
