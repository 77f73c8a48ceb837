import * as lib from "./lib/index.ts";

Object.assign(globalThis, lib);
