import * as queue from "#entities/platform/queue/index";

Object.assign(globalThis, queue);
