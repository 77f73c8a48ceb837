import * as queue from "../src/entities/platform/queue/index.ts";

Object.assign(globalThis, queue);
