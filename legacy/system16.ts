import * as desktop from "./desktop/index";

Object.assign(globalThis, desktop);
