import { ResoursesDB } from "./client/cache/indexedCache.ts";
import { useapptimeCorrection } from "./client/cache/shell.ts";

Object.assign(globalThis, { ResoursesDB, useapptimeCorrection });
