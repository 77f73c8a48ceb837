import { System16 } from "./client/api/system16.ts";

Object.assign(globalThis, { System16 });
