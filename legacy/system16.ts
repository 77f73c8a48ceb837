import * as desktop from "./client/desktop/index.ts";

Object.assign(globalThis, desktop);
