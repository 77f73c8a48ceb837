/** Publishes the cache in IndexedDB, whose records expire. */
import { ResoursesDB } from "#entities/platform/sdk/indexedCache";
import { useapptimeCorrection } from "#entities/platform/sdk/shell";

Object.assign(globalThis, { ResoursesDB, useapptimeCorrection });
