import { ResoursesDB } from "./client/cache/keyValueCache.ts";

Object.assign(globalThis, { ResoursesDB });
