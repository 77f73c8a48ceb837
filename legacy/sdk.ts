import { hSDK } from "../src/entities/platform/sdk/index.ts";

Object.assign(globalThis, { hSDK });
