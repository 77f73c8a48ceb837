import { bitcoin } from "../src/entities/platform/chain/index.ts";

Object.assign(globalThis, { bitcoin });
