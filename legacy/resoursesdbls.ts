import { ResoursesDB } from "./cache/keyValueCache.ts";

Object.assign(globalThis, { ResoursesDB });
