import { hSDK } from "#entities/platform/sdk/index";

Object.assign(globalThis, { hSDK });
