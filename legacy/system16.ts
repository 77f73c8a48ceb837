import * as desktop from "./desktop/index.ts";

Object.assign(globalThis, desktop);
