import { bitcoin } from "#entities/platform/chain/index";

Object.assign(globalThis, { bitcoin });
