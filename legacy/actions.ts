import * as queue from "./client/actions/index.ts";

Object.assign(globalThis, queue);
