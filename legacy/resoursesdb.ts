import { ResoursesDB } from "../src/entities/platform/sdk/indexedCache.ts";
import { useapptimeCorrection } from "../src/entities/platform/sdk/shell.ts";

Object.assign(globalThis, { ResoursesDB, useapptimeCorrection });
