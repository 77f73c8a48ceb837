/** Publishes the action queue, which sends payments and records to the chain. */
import * as queue from "#entities/platform/queue/index";

Object.assign(globalThis, queue);
