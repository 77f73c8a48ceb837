import { ResoursesDB } from "#entities/platform/sdk/indexedCache";
import { useapptimeCorrection } from "#entities/platform/sdk/shell";

Object.assign(globalThis, { ResoursesDB, useapptimeCorrection });
