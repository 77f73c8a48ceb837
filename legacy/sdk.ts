import { hSDK } from "./client/sdk/index.ts";

Object.assign(globalThis, { hSDK });
