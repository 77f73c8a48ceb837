import { bitcoin } from "./chain/index.ts";

Object.assign(globalThis, { bitcoin });
