/** The cache in local storage. On pages that also load `resoursesdb.ts`, the cache in IndexedDB replaces it. */
import { ResoursesDB } from "./cache/keyValueCache";

Object.assign(globalThis, { ResoursesDB });
