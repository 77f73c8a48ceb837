/** Publishes the interface to the older client's desktop shell. */
import * as desktop from "./desktop/index";

Object.assign(globalThis, desktop);
